/*
 * Checks that a held lock is refused to a second caller, even within the same process.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { lockFile } from "./lock-file.ts";

test("a lock has one holder, and needs no room on a full disk", () => {
  const folder = mkdtempSync(join(tmpdir(), "lock-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const path = join(folder, "lock");
  const lock = lockFile(path);
  expect(lockFile(path)).toBeNull();
  // A journal on disk would appear here as a second file.
  expect(readdirSync(folder)).toEqual(["lock"]);
  lock?.release();
  lockFile(path)?.release();
});
