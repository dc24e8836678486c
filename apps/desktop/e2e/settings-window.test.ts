/*
 * Changes settings in their own window and checks that they show in the workbench at once and are
 * still there in a second client with the same home. One change is followed directly by closing
 * the window and another by quitting, so neither can rely on a later save. A packaged client is
 * checked separately for its previews and for the tab that it hides.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { test as shellTest } from "./support/shell-test.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

async function openSettings(client: Client) {
  await client.controls.chooseMenuItem("File", "Settings…");
  const { id, page } = await client.waitFor(({ windows }) =>
    windows.find(({ url }) => url.includes("settings-window")),
  );
  const settings = visitPage(client, page);
  // A checked theme shows that the page has filled in the current settings and is ready for
  // clicks.
  await settings.see(`document.querySelector("[name=appThemeMode]:checked")`);
  return { ...settings, id };
}

test("a changed setting reaches the workbench at once and outlives the window and the client", async () => {
  const home = mkdtempSync(join(tmpdir(), "settings-"));
  // The clients are disposed at the end of this block, before `finally` runs, so the home isn't
  // deleted while one of them still uses it.
  try {
    await using client = await startClient({ home });
    const workbench = visitPage(client, await client.presented());
    const settings = await openSettings(client);
    await settings.click("label", "Dark");
    await workbench.see(`document.documentElement.dataset.theme === "dark"`);
    // The settings page gets this one interface and none of those that the workbench has.
    expect(await settings.read(`Object.keys(window).filter((name) => name.startsWith("desktop"))`)).toEqual([
      "desktopSettings",
    ]);

    await settings.click("button", "Typography");
    await settings.click("#fontSize");
    // Selects the old size, so that 19 replaces it instead of being added to its digits.
    await settings.press("Control+a");
    await settings.type("19");
    // The page usually saves after a pause, but the window and the client close before that.
    await client.controls.closeWindow(settings.id);
    await client.waitFor(({ windows }) => windows.length === 1);
    const reopened = await openSettings(client);
    await reopened.click("label", "Terminal only");
    await client.controls.chooseMenuItem("File", "Quit");
    await client.exited;

    await using next = await startClient({ home });
    const page = await next.presented();
    const { settings: kept } = await next.ask(page, ({ desktopTerminalSettings }) =>
      desktopTerminalSettings.getState(),
    );
    // The three values cover the three ways of saving: with time to spare, before the window
    // closes, and before the client quits.
    expect(kept).toMatchObject({
      app: { appearance: { themeMode: "dark" }, workbench: { defaultLayout: "terminal" } },
      terminal: { appearance: { fontSize: 19 } },
    });
  } finally {
    rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }
});

shellTest("an installed client's settings have live previews, too, but no choice of a server", async () => {
  await using client = await startClient({ packaged: true });
  await client.presented();
  const settings = await openSettings(client);
  await settings.click("button", "Terminal colors");
  await settings.see(`document.querySelector("#darkPreview .xterm-rows")?.textContent.includes("waiting for input")`);
  // The tab does exist in the page, as the call would fail on null, but it isn't visible.
  expect(await settings.read(`document.querySelector("[data-tab=appDevOnly]").checkVisibility()`)).toBe(false);
});
