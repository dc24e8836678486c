/*
 * Checks the settings file on a real disk, in a temporary folder for each test. The cases follow
 * the order that the file object relies on: a read notes whether the text is damaged, and the next
 * write acts on that note. Listing the folder afterwards shows which extra files were left behind.
 */
import { mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { killWhileWriting } from "@orvane/forgebay-core/testing/kill-while-writing";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSettingsFile } from "./settings-file.ts";

let folder: string;
let path: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "settings-file-"));
  path = join(folder, "settings.json");
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

const whole = { app: { theme: "dark", sound: false }, terminal: { fontFamily: "JetBrains Mono" } };
const text = JSON.stringify(whole, null, 2);

test("a damaged file counts as missing, and the next write keeps it under another name", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Removing one comma makes the text invalid JSON while the rest can still be repaired by hand.
  const damaged = text.replace('"dark",', '"dark"');
  writeFileSync(path, damaged);
  const file = createSettingsFile(path);
  expect(file.readSync()).toBeUndefined();
  // Reading alone moves nothing; the rename waits for a write.
  expect(readFileSync(path, "utf8")).toBe(damaged);

  await file.write(whole);
  // A second write must not set the now healthy file aside, so just one copy is expected below.
  await file.write({ ...whole, more: 1 });

  const aside = readdirSync(folder).filter((name) => name !== "settings.json");
  expect(aside).toEqual([expect.stringMatching(/^settings\.json\.corrupt-/)]);
  expect(readFileSync(join(folder, aside[0]!), "utf8")).toBe(damaged);
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({ ...whole, more: 1 });
});

test("writes a new file if the damaged one has been deleted", async () => {
  writeFileSync(path, "{");
  const file = createSettingsFile(path);
  file.readSync();
  // The damage was noted by the read above, so the write still tries to rename a file that is gone
  // and has to accept that.
  rmSync(path);
  await file.write(whole);
  expect(readdirSync(folder)).toEqual(["settings.json"]);
});

test("a byte order mark is accepted, and a file behind a symlink is written in its own place", async () => {
  const real = join(folder, "dotfiles.json");
  // JSON.parse rejects a leading byte order mark, so the reader has to strip it.
  writeFileSync(real, `\uFEFF${text}`);
  symlinkSync(real, path);
  const file = createSettingsFile(path);
  expect(file.readSync()).toEqual(whole);
  await file.write({ written: true });
  expect(JSON.parse(readFileSync(real, "utf8"))).toEqual({ written: true });
  // Still two names: no temporary file remains, and the mark didn't count as damage.
  expect(readdirSync(folder).sort()).toEqual(["dotfiles.json", "settings.json"]);
});

test("a process killed while it writes leaves the file whole", async ({ signal }) => {
  writeFileSync(path, '{ "generation": "old" }');
  // 2 ** 21 is 2,097,152 characters, which makes each write long enough for a kill to land inside
  // it.
  const size = 2 ** 21;
  // The loop has no end, so the script writes until it is killed. JSON.stringify turns the URL and
  // the path into valid string literals.
  const script = `
    const { createSettingsFile } = await import(${JSON.stringify(new URL("./settings-file.ts", import.meta.url))});
    const file = createSettingsFile(${JSON.stringify(path)});
    const filler = "x".repeat(${size});
    for (;;) await file.write({ generation: "new", filler });`;
  await killWhileWriting({ script, folder, size, signal });
  // Either generation is fine, but a partly written file would make JSON.parse throw.
  expect(JSON.parse(readFileSync(path, "utf8")).generation).toMatch(/^(old|new)$/);
});
