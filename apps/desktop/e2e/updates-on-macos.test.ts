/*
 * Runs the client as a macOS app whose updates come from a helper process, and takes it from 1.0.0
 * to 2.0.0 through the menu, then to 3.0.0 through the page. Both tests start their client from
 * the same app folder and share one service, so the second begins with what the first has
 * installed. Publishing writes a version into that folder, the helper reports it as ready, and the
 * relaunched client must then give that version as its own.
 */
import { execFileSync } from "node:child_process";
import { mkdtemp, open, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, expect, vi } from "vitest";
import type { PageUpdaterState } from "../src/bridge/contract/updater.ts";
import { askClient } from "./support/ask-client.ts";
import { installMacApp, type MacApp } from "./support/mac-app/install-mac-app.ts";
import { test } from "./support/shell-test.ts";
import { signIn } from "./support/sign-in.ts";
import { type Client, startClient } from "./support/start-client.ts";
import { visitPage } from "./support/visit-page.ts";

let folder: string;
let service: Service;
let app: MacApp;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "mac-"));
  service = await startService({ packaged: true });
  app = await installMacApp(folder);
});
afterAll(async () => {
  await service?.close();
  await rm(folder, { recursive: true, force: true });
});

/**
 * Waits for the relaunch first, as the page of the old client would still give the old version.
 */
async function isUpdatedTo(version: string, client: Client): Promise<void> {
  await client.relaunched();
  const page = await client.presented();
  expect(await client.ask(page, ({ desktopRuntime }) => desktopRuntime.getCompatibility().appVersion)).toBe(version);
}

/**
 * Finds helpers by the start of their command line, which is the helper's path because its script
 * passes its own name on to Node. `-ww` keeps ps from cutting long paths.
 */
function findHelpers(): string[] {
  const processes = execFileSync("/bin/ps", ["-ax", "-ww", "-o", "command="], { encoding: "utf8" });
  return processes.split("\n").filter((command) => command.startsWith(app.helperPath));
}

test("the menu finds and installs an update, and the helper that installed it ends", async () => {
  // `await using` stops the client when the test ends, even if it fails. The service stays open
  // for the next test, since it was passed in.
  await using client = await startClient({ service, packaged: true, appDir: app.appDir });
  const { controls } = client;
  const page = await client.presented();
  await controls.chooseMenuItem("Orvane", "Check for Updates…");
  const notice = await client.waitFor(({ dialogs }) => dialogs[0]);
  expect(notice.options).toMatchObject({ message: "Orvane is up to date." });
  await controls.answerDialog({ button: "OK" });

  await app.publish("2.0.0");
  await controls.chooseMenuItem("Orvane", "Check for Updates…");
  await client.waitForPage(
    page,
    askClient(async ({ desktopUpdater }) => (await desktopUpdater.getState()).phase === "ready"),
  );
  // A check that finds an update shows no dialog, unlike the one above that found none.
  expect((await controls.state()).dialogs).toEqual([]);
  await controls.chooseMenuItem("Orvane", "Restart to Update…");
  await isUpdatedTo("2.0.0", client);
  // The old helper has to be ended by the new client, which takes a moment. The one that remains
  // belongs to the new client.
  await vi.waitFor(() => expect(findHelpers()).toHaveLength(1));
});

test("the page finds an update and installs it, but not while a project is being prepared", async () => {
  const { createRepo, root } = createTestProject();
  createRepo("harbor");
  await using client = await startClient({ service, packaged: true, appDir: app.appDir });
  const page = visitPage(client, await client.presented());
  await signIn(client, page);
  const seeUpdate = (wanted: Partial<PageUpdaterState>) =>
    page.see(
      askClient(async ({ desktopUpdater }, wanted) => {
        const state = await desktopUpdater.getState();
        return Object.entries(wanted).every(([name, value]) => state[name as keyof typeof state] === value);
      }, wanted),
    );

  // Keeps the preparation busy: git waits until somebody writes to this pipe.
  const ignoreFile = join(root, "harbor/.gitignore");
  execFileSync("mkfifo", [ignoreFile]);
  const repo = { repoRoot: join(root, "harbor"), projectId: "harbor-1", alias: "harbor" };
  // `void` drops the promise, so that the call returns while git is still blocked.
  await page.ask(({ desktopInit }, request) => void desktopInit.initializeLocalPrep(request), { repo });
  await app.publish("3.0.0");
  expect(await page.ask(({ desktopUpdater }) => desktopUpdater.checkNow())).toBe(true);
  await seeUpdate({ phase: "ready", updateVersion: "3.0.0", localSetupWorkActive: true });
  expect(await page.ask(({ desktopUpdater }) => desktopUpdater.quitAndInstallUpdate())).toBe(false);

  // Opening the pipe for writing waits until git has it open for reading. The file is removed
  // before the pipe is closed, so that a later read of .gitignore finds no pipe to block on.
  // Closing then gives git the end of the file.
  const writer = await open(ignoreFile, "w");
  await rm(ignoreFile);
  await writer.close();
  await seeUpdate({ phase: "ready", localSetupWorkActive: false });
  await page.ask(({ desktopUpdater }) => void desktopUpdater.quitAndInstallUpdate());
  await isUpdatedTo("3.0.0", client);
});
