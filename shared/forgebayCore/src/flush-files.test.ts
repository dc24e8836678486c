/*
 * Counts the `sync` calls of file handles to show that regular files are flushed at every depth,
 * and nothing else.
 */
import { execFileSync } from "node:child_process";
import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { open } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { flushFiles } from "./flush-files.ts";

test("flushes all files of a folder, and skips links and pipes", async () => {
  const folder = mkdtempSync(join(tmpdir(), "flush-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, "bin/deep"), { recursive: true });
  for (const path of ["a", "bin/b", "bin/deep/c"]) writeFileSync(join(folder, path), "");
  symlinkSync("nowhere", join(folder, "link"));
  // Opening a pipe to read waits for a writer, so without the skip, the test would hang here.
  execFileSync("mkfifo", [join(folder, "pipe")]);

  await using handle = await open(folder);
  // Node doesn't export the class of file handles, but an open handle leads to the prototype that
  // they share.
  const sync = vi.spyOn(Object.getPrototypeOf(handle), "sync");
  onTestFinished(() => sync.mockRestore());
  await flushFiles(folder);
  expect(sync).toHaveBeenCalledTimes(3);
});
