/*
 * Starts the client three times on one home folder and checks what each start finds of the last.
 * The first reads settings in an older form and closes in the normal way, the second is killed
 * while it writes settings, and the third must read the file that is left. Each client lives in a
 * block of its own, which ends it before the next one starts, while the home and the service last
 * for the whole run.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startClient } from "./support/start-client.ts";
import { type PageVisit, visitPage } from "./support/visit-page.ts";

const home = mkdtempSync(join(tmpdir(), "memory-"));
/**
 * The test writes settings here before the first start, so this must be the folder the client
 * finds for itself under the home.
 */
const dataDir = join(home, ".config/Orvane Dev");
const settingsFile = join(dataDir, "desktop-settings.json");
let service: Service;

beforeAll(async () => {
  service = await startService();
});
afterAll(async () => {
  await service?.close();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

const readSettings = async (workbench: PageVisit) =>
  (await workbench.ask(({ desktopTerminalSettings }) => desktopTerminalSettings.getState())).settings;

test("a start finds the window's place, the page's storage and the settings as they were left", async () => {
  const bounds = { x: 210, y: 90, width: 1180, height: 760 };
  mkdirSync(dataDir, { recursive: true });
  // The preview switch becomes the notification mode "off", and the dark mode moves to the app's
  // appearance. Font size 17 is kept, but "tall" is no number, so the line height falls back to 1.
  const fromOlderClient = {
    app: { notifications: { threadReadyPreview: false } },
    terminal: { colorScheme: { mode: "dark" }, appearance: { fontSize: 17, lineHeight: "tall" } },
  };
  writeFileSync(settingsFile, JSON.stringify(fromOlderClient));
  {
    await using client = await startClient({ service, home });
    const workbench = visitPage(client, await client.presented());
    expect(await readSettings(workbench)).toMatchObject({
      app: { appearance: { themeMode: "dark" }, notifications: { threadReadyNotificationMode: "off" } },
      terminal: { appearance: { fontSize: 17, lineHeight: 1 } },
    });
    // The page does this work only when the client is about to close.
    await workbench.ask(({ desktopShell }) => {
      desktopShell.subscribeBeforeCloseFlushRequest(async () => {
        // The delay makes the test fail if the client closes without waiting for the page's
        // promise.
        await new Promise((done) => setTimeout(done, 200));
        localStorage.draft = "kept";
      });
    });
    const { id } = (await client.controls.state()).windows[0]!;
    await client.controls.placeWindow(id, bounds);
    await client.controls.closeWindow(id);
    expect(await client.exited).toMatchObject({ code: 0 });
  }
  {
    await using client = await startClient({ service, home });
    const workbench = visitPage(client, await client.presented());
    const { app, windows } = await client.controls.state();
    expect(windows[0]).toMatchObject({ bounds });
    expect(await workbench.read("localStorage.draft")).toBe("kept");
    await workbench.ask(({ desktopTerminalSettings: { editor } }) => {
      // Sends 3000 updates, from 1000 to 3999, without waiting for them, so that writes are still
      // under way when the client is killed.
      for (let scrollback = 1000; scrollback < 4000; scrollback++) {
        void editor.update({ section: "terminalBehavior", values: { scrollback } });
      }
    });
    // A scrollback of four digits in the file shows that at least one of these writes has arrived.
    await client.waitFor(() => /"scrollback": [1-9]\d{3},/.test(readFileSync(settingsFile, "utf8")));
    // Kills the client in the middle of its next write.
    process.kill(app.pid, "SIGKILL");
    await client.exited;
  }
  // Parsing fails if the kill has left half a file, and the font size shows that the older
  // settings are still in it.
  const whole = readFileSync(settingsFile, "utf8");
  expect(JSON.parse(whole)).toMatchObject({ terminal: { appearance: { fontSize: 17 } } });
  {
    await using client = await startClient({ service, home });
    const workbench = visitPage(client, await client.presented());
    // Equality with the file shows that the third start neither fell back to defaults nor lost a
    // value.
    expect(await readSettings(workbench)).toEqual(JSON.parse(whole));
  }
});
