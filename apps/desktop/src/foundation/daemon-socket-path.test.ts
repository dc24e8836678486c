import { expect, test } from "vitest";
import { resolveDesktopDaemonSocketPath } from "./daemon-socket-path.ts";

test.each([
  ["linux", " /run/user/1000/ ", "prod", "/run/user/1000/forgebayd.sock"],
  ["linux", "/run/user/1000", "dev", "/run/user/1000/forgebay-dev/forgebayd.sock"],
  ["linux", "  ", "prod", "/tmp/forgebay-501/forgebayd.sock"],
  ["darwin", "/run/user/1000", "dev", "/tmp/forgebay-501-dev/forgebayd.sock"],
] as const)("the socket on %s with runtime folder %j in %s", (platform, runtimeDir, runtimeProfile, expected) => {
  const env = { XDG_RUNTIME_DIR: runtimeDir };
  expect(resolveDesktopDaemonSocketPath({ runtimeProfile, env, platform, uid: 501 })).toBe(expected);
});

test("refuses an unknown profile", () => {
  expect(() => resolveDesktopDaemonSocketPath({ runtimeProfile: "staging", platform: "darwin" })).toThrow(
    "Desktop runtime profile must be 'dev' or 'prod'.",
  );
});
