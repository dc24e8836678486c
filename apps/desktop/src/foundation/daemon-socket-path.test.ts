import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { resolveDesktopDaemonSocketPath } from "./daemon-socket-path.ts";

test.each([
  ["linux", " /run/user/1000/ ", "prod", "/run/user/1000/forgebayd.sock"],
  ["linux", "/run/user/1000", "dev", "/run/user/1000/forgebay-dev/forgebayd.sock"],
  ["linux", "  ", "prod", "/tmp/forgebay-501/forgebayd.sock"],
  ["darwin", "/run/user/1000", "dev", "/tmp/forgebay-501-dev/forgebayd.sock"],
] as const)("chooses the socket's path: %s, folder %j, %s", (platform, runtimeDir, runtimeProfile, expected) => {
  const env = { XDG_RUNTIME_DIR: runtimeDir };
  expect(resolveDesktopDaemonSocketPath({ runtimeProfile, env, platform, uid: 501 })).toBe(expected);
});

test("ignores the runtime folder of another user, whose environment is still set after `su`", () => {
  const runtimeDir = mkdtempSync(join(tmpdir(), "runtime-"));
  const resolve = () => resolveDesktopDaemonSocketPath({ runtimeProfile: "prod", platform: "linux" });
  onTestFinished(() => {
    vi.unstubAllEnvs();
    vi.restoreAllMocks();
  });
  vi.stubEnv("XDG_RUNTIME_DIR", runtimeDir);
  expect(resolve()).toBe(join(runtimeDir, "forgebayd.sock"));
  vi.spyOn(process, "getuid").mockReturnValue(4242);
  expect(resolve()).toBe("/tmp/forgebay-4242/forgebayd.sock");
  // A missing folder counts, too: other Orvane programs use the variable even then, and may create the folder.
  rmSync(runtimeDir, { recursive: true });
  expect(resolve()).toBe(join(runtimeDir, "forgebayd.sock"));
});

test("refuses an unknown profile", () => {
  expect(() => resolveDesktopDaemonSocketPath({ runtimeProfile: "staging", platform: "darwin" })).toThrow(
    "Desktop runtime profile must be 'dev' or 'prod'.",
  );
});
