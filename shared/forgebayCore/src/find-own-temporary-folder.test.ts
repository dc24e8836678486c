import { chmodSync, mkdirSync, mkdtempSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findOwnTemporaryFolder } from "./find-own-temporary-folder.ts";
import { resolveForgebayDir } from "./state-directory.ts";

test.runIf(process.getuid)("temporary files that stay lie where nobody else can write", () => {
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
  chmodSync(usual, 0o1777);
  expect(findOwnTemporaryFolder()).not.toBe(usual);

  chmodSync(usual, 0o755);
  vi.spyOn(process, "getuid").mockReturnValue(4242);
  const own = join(resolveForgebayDir(home), "tmp");
  expect(findOwnTemporaryFolder()).toBe(own);
  expect(statSync(own).mode & 0o022).toBe(0);
  // There may be no room for it: whoever writes there is told.
  rmSync(own, { recursive: true });
  writeFileSync(own, "");
  expect(findOwnTemporaryFolder()).toBe(own);
});
