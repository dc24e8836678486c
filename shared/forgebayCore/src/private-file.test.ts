import { spawn } from "node:child_process";
import { once } from "node:events";
import { chmod, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readFileIfPresent, writePrivateFile } from "./private-file.ts";

let folder: string;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "private-file-"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const modeOf = async (path: string) => (await stat(path)).mode & 0o777;

test("only the owner can read what is written, whatever stood there before", async () => {
  const path = join(folder, "new", "deep", "tokens");
  await writePrivateFile(path, "first");
  expect(await modeOf(join(folder, "new"))).toBe(0o700);
  await chmod(path, 0o644);
  const blob = Buffer.from([0xff, 0, 0x80]);
  await writePrivateFile(path, blob);
  expect(await modeOf(path)).toBe(0o600);
  expect(await readFileIfPresent(path)).toEqual(blob);
  expect(await readdir(join(folder, "new", "deep"))).toEqual(["tokens"]);
});

test("only a missing file counts as absent", async () => {
  expect(await readFileIfPresent(join(folder, "missing"))).toBeNull();
  await expect(readFileIfPresent(folder)).rejects.toMatchObject({ code: "EISDIR" });
});

test("a writer that is killed leaves the old or the new file", { timeout: 30_000 }, async () => {
  const path = join(folder, "tokens");
  const length = 2 ** 20;
  await writeFile(path, "a".repeat(length), { mode: 0o600 });
  const writer = `
    import { writePrivateFile } from ${JSON.stringify(new URL("./private-file.ts", import.meta.url).href)};
    const bodies = ["a", "b"].map((letter) => letter.repeat(${length}));
    for (let turn = 1; ; turn++) {
      const written = writePrivateFile(${JSON.stringify(path)}, bodies[turn % 2]);
      process.stdout.write(".");
      await written;
    }`;
  for (let round = 0; round < 8; round++) {
    const child = spawn(process.execPath, ["--no-warnings", "--input-type=module", "--eval", writer], {
      stdio: ["ignore", "pipe", "inherit"],
    });
    const ended = once(child, "exit");
    await once(child.stdout, "data");
    for (let reads = 0; reads < round; reads++) await expectWhole();
    child.kill("SIGKILL");
    expect(await ended).toEqual([null, "SIGKILL"]);
    await expectWhole();
  }

  async function expectWhole() {
    const text = await readFile(path, "latin1");
    expect(text.length).toBe(length);
    expect(text === text[0]?.repeat(length)).toBe(true);
    expect(await modeOf(path)).toBe(0o600);
  }
});
