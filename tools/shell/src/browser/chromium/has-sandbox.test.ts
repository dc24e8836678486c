/*
 * Checks on Linux how `hasSandbox` weighs the user id against the outcome of `unshare`, with a
 * mocked `getuid` and a fake script in place of the real ones.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { hasSandbox } from "./has-sandbox.ts";

test.runIf(process.platform === "linux").each([
  ["has a sandbox if the system allows namespaces", 1000, 0, true],
  ["has no sandbox in a container that forbids namespaces", 1000, 1, false],
  ["has no sandbox as root", 0, 0, false],
])("%s", (_name, user, exitCode, expected) => {
  const folder = mkdtempSync(join(tmpdir(), "sandbox-"));
  onTestFinished(() => {
    vi.restoreAllMocks();
    vi.unstubAllEnvs();
    rmSync(folder, { recursive: true });
  });
  writeFileSync(join(folder, "unshare"), `#!/bin/sh\nexit ${exitCode}`, { mode: 0o755 });
  // Replaces the whole PATH, so that only the fake `unshare` can be found. Its first line names
  // the shell by full path, so it still runs.
  vi.stubEnv("PATH", folder);
  vi.spyOn(process, "getuid").mockReturnValue(user);
  expect(hasSandbox("/usr/bin/a-browser")).toBe(expected);
});
