/*
 * Checks on a real file system that private files are readable by their owner alone and are
 * replaced as a whole. The last test lets another process rewrite one file without end, reads it
 * meanwhile, and looks at what remains after that process is killed.
 */
import { chmod, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readFileIfPresent, writePrivateFile } from "./private-file.ts";
import { killWhileWriting } from "./testing/kill-while-writing.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "private-file-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

/**
 * The mask drops the file type, which `mode` also contains.
 */
const modeOf = async (path: string) => (await stat(path)).mode & 0o777;

test("only the owner can read what is written, whatever stood there before", async () => {
  const path = join(folder, "new", "deep", "tokens");
  await writePrivateFile(path, "first");
  expect(await modeOf(join(folder, "new"))).toBe(0o700);
  // Loosens the access, so that the next write has to restore 0o600 on an existing file.
  await chmod(path, 0o644);
  // 0xff and 0x80 aren't valid UTF-8 here: a detour through text would change them.
  const blob = Buffer.from([0xff, 0, 0x80]);
  await writePrivateFile(path, blob);
  expect(await modeOf(path)).toBe(0o600);
  expect(await readFileIfPresent(path)).toEqual(blob);
  // No temporary file may stay behind.
  expect(await readdir(join(folder, "new", "deep"))).toEqual(["tokens"]);
});

test("only a missing file counts as absent", async () => {
  expect(await readFileIfPresent(join(folder, "missing"))).toBeNull();
  // Reading a folder fails with another code than ENOENT, and that error must get through.
  await expect(readFileIfPresent(folder)).rejects.toMatchObject({ code: "EISDIR" });
});

test("readers find a whole file while it is written, and after its writer was killed", async ({ signal }) => {
  const path = join(folder, "tokens");
  const size = 2 ** 21;
  await writeFile(path, "a".repeat(size), { mode: 0o600 });
  // Both bodies have the same length but different letters, so a mixture of two writes shows.
  const script = `
    import { writePrivateFile } from ${JSON.stringify(new URL("./private-file.ts", import.meta.url))};
    const bodies = ["a", "b"].map((letter) => letter.repeat(${size}));
    for (let turn = 1; ; turn++) await writePrivateFile(${JSON.stringify(path)}, bodies[turn % 2]);`;
  const found = new Set<string>();
  const meanwhile = async () => {
    // Reads at least 20 times and until both letters have turned up, which proves that
    // replacements happened between the reads.
    for (let reads = 0; reads < 20 || found.size < 2; reads++) await expectWhole();
  };
  await killWhileWriting({ script, folder, size, signal, meanwhile });
  await expectWhole();
  // The killed writer leaves one more entry beside the file. The next complete write must clear it
  // away.
  expect(await readdir(folder)).toHaveLength(2);
  await writePrivateFile(path, "c");
  expect(await readdir(folder)).toEqual(["tokens"]);

  async function expectWhole() {
    const text = await readFile(path, "latin1");
    expect(text.length).toBe(size);
    // Comparing to a boolean keeps a failure from printing two megabytes of text.
    expect(text === text[0]?.repeat(size)).toBe(true);
    found.add(text[0]!);
    expect(await modeOf(path)).toBe(0o600);
  }
});
