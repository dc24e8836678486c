import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createWindowAccess } from "../windows/window-access.ts";
import { createStartPages } from "./create-start-pages.ts";

beforeEach(() => void vi.spyOn(console, "info").mockReturnValue());
afterEach(() => vi.restoreAllMocks());

type Access = ReturnType<typeof createWindowAccess>;

test.each<[string, boolean, (access: Access, windows: never) => void]>([
  ["the windows are built", true, () => {}],
  ["the platform is ready", false, (access, windows) => access.setWindowRuntime(windows)],
  [
    "a failed start has found an update",
    true,
    (access, windows) => {
      access.setWindowRuntime(windows);
      access.withholdWindows();
    },
  ],
])("a link that comes before %s waits, and brings up no window", (_moment, isReady, prepare) => {
  const app = { isReady: () => isReady };
  const access = createWindowAccess(app);
  // Whatever is asked of them fails.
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
  expect(launchUrls.getPending()).toBe("http://localhost:5173/desktop?box=harbor-api");
});
