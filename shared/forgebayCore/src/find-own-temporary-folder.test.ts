/*
 * Changes the permissions of the usual temporary folder and then the user id, and checks after
 * each step which folder is chosen. The steps build on each other, so their order matters.
 */
import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findOwnTemporaryFolder } from "./find-own-temporary-folder.ts";
import { resolveForgebayDir } from "./state-directory.ts";

test.runIf(process.getuid)("finds a folder for lasting temporary files where no other user can write", () => {
  const home = mkdtempSync(join(tmpdir(), "home-"));
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
    rmSync(home, { recursive: true });
  });
  const usual = join(home, "usual");
  mkdirSync(usual);
  vi.stubEnv("TMPDIR", usual);
  vi.stubEnv("HOME", home);
  expect(findOwnTemporaryFolder()).toBe(usual);
  // 0o1777 & 0o022 is 0o022, not 0: the sticky bit doesn't make up for others being able to write.
  chmodSync(usual, 0o1777);
  expect(findOwnTemporaryFolder()).not.toBe(usual);

  chmodSync(usual, 0o755);
  // Closed again, the folder is still refused, as it now counts as another user's.
  vi.spyOn(process, "getuid").mockReturnValue(4242);
  const own = join(resolveForgebayDir(home), "tmp");
  expect(findOwnTemporaryFolder()).toBe(own);
  expect(statSync(own).mode & 0o022).toBe(0);
  // Returns the folder even if it can't be made: only writing there fails.
  rmSync(own, { recursive: true });
  writeFileSync(own, "");
  expect(findOwnTemporaryFolder()).toBe(own);
});
