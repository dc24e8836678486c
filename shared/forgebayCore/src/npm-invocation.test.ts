/*
 * Checks the order in which npm is looked for: the environment's script, then one beside node,
 * then an npm executable there. Each row creates just its listed files in a fresh folder and
 * expects a command made of paths within it, or an error.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { resolveNpmCliInvocation } from "./npm-invocation.ts";

/**
 * Exists in the first row as well, which shows that the environment's script wins over it.
 */
const bundled = "lib/node_modules/npm/bin/npm-cli.js";

test.each([
  [
    "uses the script and the node that the environment names",
    ["cli.js", "other/node", bundled],
    { npm_execpath: " cli.js ", NODE: "other/node" },
    ["other/node", "cli.js"],
  ],
  ["ignores a missing script that the environment names", [bundled], { npm_execpath: "cli.js" }, ["node", bundled]],
  ["finds a script beside node", ["node_modules/npm/bin/npm-cli.js"], {}, ["node", "node_modules/npm/bin/npm-cli.js"]],
  ["finds an npm beside node", ["npm"], {}, ["npm"]],
  ["fails without an npm", [], {}, null],
])("%s", (_name, files, variables, expected) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-npm-"));
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "");
  }
  // Paths become absolute within the fresh folder, whether or not the row creates the file, so a
  // variable can name a missing one.
  const env = Object.fromEntries(Object.entries(variables).map(([name, file]) => [name, join(root, file.trim())]));
  // Passing all three options keeps this computer's own npm, node and platform out of the result.
  const resolve = () => resolveNpmCliInvocation({ env, nodePath: join(root, "node"), platform: "linux" });
  if (expected) {
    const [command, ...argsPrefix] = expected.map((file) => join(root, file));
    expect(resolve()).toEqual({ command, argsPrefix, displayCommand: [command, ...argsPrefix].join(" ") });
  } else {
    // A text given to `toThrow` need only be part of the message, here its end.
    expect(resolve).toThrow(`a sibling npm executable next to ${join(root, "node")}.`);
  }
  rmSync(root, { recursive: true });
});
