/*
 * Checks that a link already pending in the queue is turned into a start address and kept while no
 * window exists yet.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createWindowAccess } from "../window-access.ts";
import { createStartPages } from "./create-start-pages.ts";

afterEach(() => vi.restoreAllMocks());

test("a link that came before the windows were built waits for the first of them", () => {
  vi.spyOn(console, "info").mockReturnValue();
  const { launchUrls } = createStartPages({
    ...createWindowAccess(),
    appIconPath: "",
    argv: [],
    env: {},
    platform: { app: { isReady: () => true } as never },
    protocolUrls: { pending: ["orvanedesktop://desktop?box=harbor-api"], setHandler() {} },
    runtimeProfile: "dev",
  });
  // The link's host `desktop` becomes the path, and the query is kept as it is.
  expect(launchUrls.getPending()).toBe("http://localhost:5173/desktop?box=harbor-api");
});
