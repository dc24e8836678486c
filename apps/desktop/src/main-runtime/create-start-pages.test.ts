/*
 * Checks that a link queued before the start stays pending without a window being touched, at
 * three moments: before windows exist, before the platform is ready, and after a failed start.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWindowAccess } from "../windows/window-access.ts";
import { createStartPages } from "./create-start-pages.ts";

beforeEach(() => void vi.spyOn(console, "info").mockReturnValue());
afterEach(() => vi.restoreAllMocks());

type Access = ReturnType<typeof createWindowAccess>;

test.each<[string, boolean, (access: Access, windows: never) => void]>([
  ["before the windows are built", true, () => {}],
  ["before the platform is ready", false, (access, windows) => access.setWindowRuntime(windows)],
  [
    "after a failed start",
    true,
    (access, windows) => {
      access.setWindowRuntime(windows);
      // The platform is ready and the windows are set in this case, so only the withholding keeps
      // them out of reach.
      access.withholdWindows();
    },
  ],
])("a link that comes %s waits, and brings up no window", (_moment, isReady, prepare) => {
  const app = { isReady: () => isReady };
  const access = createWindowAccess(app);
  // Any call to these windows fails.
  prepare(access, {} as never);
  const { launchUrls } = createStartPages({
    ...access,
    appIconPath: "",
    argv: [],
    env: {},
    platform: { app: app as never },
    protocolUrls: { pending: ["orvanedesktop://desktop?box=harbor-api"], setHandler() {} },
    runtimeProfile: "dev",
  });
  // The link's host, `desktop`, has become the path, and its query is kept. The origin is the
  // default for the dev profile with an empty environment.
  expect(launchUrls.getPending()).toBe("http://localhost:5173/desktop?box=harbor-api");
});
