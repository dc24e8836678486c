import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { resolveNpmCliInvocation } from "./npm-invocation.ts";

const bundled = "lib/node_modules/npm/bin/npm-cli.js";

test.each([
  [
    "the environment",
    ["cli.js", "other/node", bundled],
    { npm_execpath: " cli.js ", NODE: "other/node" },
    ["other/node", "cli.js"],
  ],
  ["a script that is gone", [bundled], { npm_execpath: "cli.js" }, ["node", bundled]],
  ["a script beside node", ["node_modules/npm/bin/npm-cli.js"], {}, ["node", "node_modules/npm/bin/npm-cli.js"]],
  ["an npm beside node", ["npm"], {}, ["npm"]],
  ["nothing", [], {}, null],
])("npm is found through %s", (_name, files, variables, expected) => {
  const root = mkdtempSync(join(tmpdir(), "orvane-npm-"));
  for (const file of files) {
    mkdirSync(dirname(join(root, file)), { recursive: true });
    writeFileSync(join(root, file), "");
  }
  const env = Object.fromEntries(Object.entries(variables).map(([name, file]) => [name, join(root, file.trim())]));
  const resolve = () => resolveNpmCliInvocation({ env, nodePath: join(root, "node"), platform: "linux" });
  if (expected) {
    const [command, ...argsPrefix] = expected.map((file) => join(root, file));
    expect(resolve()).toEqual({ command, argsPrefix, displayCommand: [command, ...argsPrefix].join(" ") });
  } else {
    expect(resolve).toThrow(`a sibling npm executable next to ${join(root, "node")}.`);
  }
  rmSync(root, { recursive: true });
});
