import { expect, test } from "vitest";
import { openTestClient, settle } from "./testing/open-test-client.ts";
import { useFakeTime } from "./testing/use-fake-time.ts";

useFakeTime();

test("settings window, find bar and overlay stay on their own files", async () => {
  const client = openTestClient({ shouldAllowMainWindowNavigation: () => true });
  const { page, views } = await client.openPresentedWindow();
  client.runtime.setMainWindowFindBarOpen(page.platform, true);
  client.runtime.ensureSettingsWindow();
  await settle();
  const pages = [...views.map(({ webContents }) => webContents), client.windows.at(-1)!.page];
  const urls = pages.map((local) => local.getURL());
  expect(urls.map((url) => new URL(url).pathname)).toEqual([
    "/app/boot.html",
    "/app/find-bar.html",
    "/app/settings.html",
  ]);

  for (const local of pages) {
    expect([local.follow("https://elsewhere.example/"), local.openWindow("https://elsewhere.example/").action]).toEqual(
      [false, "deny"],
    );
  }
  await settle();
  expect(pages.map((local) => local.getURL())).toEqual(urls);
});
