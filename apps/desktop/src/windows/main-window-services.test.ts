/*
 * Checks that the settings open inside a working page and in a separate window after a crash.
 */
import { expect, test } from "vitest";
import { createMainWindowServices } from "./main-window-services.ts";
import { openTestClient } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

test("the settings open in the page that offers them, and in a window of their own once it has crashed", async () => {
  const client = openTestClient();
  const { runtime, windows } = client;
  // Opening the settings uses neither `app` nor `net`, so empty objects will do.
  const services = createMainWindowServices({ app: {} as never, getWindowRuntime: () => runtime, net: {} as never });
  const { page } = await client.openPresentedWindow();
  services.setSettingsNavigationAvailable(true);
  services.ensureSettingsWindow();
  expect([page.sent.at(-1)?.[0], windows.length]).toEqual(["desktop-shell:request-settings", 1]);

  // The flag set above is still true here, so only the check for an awaited page leads to the
  // separate window.
  page.emit("render-process-gone", {}, { reason: "crashed", exitCode: 5 });
  services.ensureSettingsWindow();
  expect(windows.map(({ options }) => options.title)).toEqual(["Orvane Workbench", "Desktop app settings"]);
});
