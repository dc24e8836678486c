/*
 * Runs a tiny program through the compile cache in separate Node processes and looks at the folder
 * they leave behind. Whatever state the cache is in, the program's output must stay right. Each
 * test gets its own temporary home, with the cache folder inside it not yet created.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";

let home: string;
let cache: string;

beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "compile-cache-"));
  cache = join(home, "cache");
  writeFileSync(join(home, "program.cjs"), 'module.exports = () => "runs";');
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

/** Loads program.cjs with the cache and returns its output. Uses a new process, since the cache can't be turned off. */
function run(env: NodeJS.ProcessEnv = {}): string {
  // JSON.stringify turns the paths into valid string literals, even with backslashes or quotes.
  // Node writes the cache as the process exits, long before the ten-second timer would.
  const script = `
    process.resourcesPath = ${JSON.stringify(home)};
    const { useCompileCache } = require(${JSON.stringify(join(import.meta.dirname, "use-compile-cache.ts"))});
    useCompileCache(${JSON.stringify(cache)});
    process.stdout.write(require(${JSON.stringify(join(home, "program.cjs"))})());
    process.exit();`;
  return execFileSync(process.execPath, ["-e", script], { encoding: "utf8", env: { ...process.env, ...env } });
}

function listCompiled(): string[] {
  const entries = readdirSync(cache, { recursive: true, encoding: "utf8" }).map((name) => join(cache, name));
  return entries.filter((file) => statSync(file).isFile());
}

test("the cache is the user's alone, and a damaged or old one changes nothing", () => {
  expect(run()).toBe("runs");
  // The mask drops the file type's bits and leaves only the permissions.
  expect(statSync(cache).mode & 0o777).toBe(0o700);
  const compiled = listCompiled();
  // Without any compiled file, the loop below would damage nothing and the next run would prove
  // nothing.
  expect(compiled).not.toEqual([]);
  // Keeps each file's size, so that only its content is wrong.
  for (const file of compiled) writeFileSync(file, Buffer.alloc(statSync(file).size, 7));
  expect(run()).toBe("runs");
  writeFileSync(join(home, "program.cjs"), 'module.exports = () => "next";');
  expect(run()).toBe("next");
});

test("an AppImage uses no cache, and a cache with too many entries is emptied", () => {
  expect(run({ APPDIR: home, APPIMAGE: "/apps/Orvane.AppImage" })).toBe("runs");
  expect(readdirSync(home)).toEqual(["program.cjs"]);
  mkdirSync(cache);
  // 20 entries are more than the limit of 10, so the run deletes the folder and creates it anew.
  // Only what that run compiled is left.
  for (let count = 0; count < 20; count += 1) writeFileSync(join(cache, String(count)), "");
  run();
  expect(listCompiled().length).toBeLessThan(5);
});

test("the client starts even if the cache can't be created", () => {
  // A file in the folder's place makes reading the entries throw, and the program then runs
  // without a cache.
  writeFileSync(cache, "");
  expect(run()).toBe("runs");
});
