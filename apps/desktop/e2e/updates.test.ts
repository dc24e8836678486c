/*
 * Takes an AppImage client from 1.0.0 to 2.0.0 through an update that the service publishes, first
 * with a file that must be refused and then with the right one. The client runs from the packaged
 * build, but its environment names a file in a temporary folder as its AppImage, and that is the
 * file the update replaces. The replacement is a shell script that starts a copy of the client
 * with the new version, so the relaunch shows whether it was really installed.
 */
import { cp, mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { fileURLToPath } from "node:url";
import { type Service, startService } from "@orvane/service/service";
import { afterAll, beforeAll, expect } from "vitest";
import { askClient } from "./support/ask-client.ts";
import { test } from "./support/shell-test.ts";
import { type Client, packagedAppDir, startClient } from "./support/start-client.ts";

const SHELL = fileURLToPath(import.meta.resolve("@orvane/shell/run"));

let folder: string;
let service: Service;
let client: Client;

beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), "updates-"));
  service = await startService({ packaged: true });
  // Plain text will do here, as `startClient` starts the client and this file is never run before
  // it is replaced.
  const APPIMAGE = join(folder, "Orvane-1.0.0.AppImage");
  await writeFile(APPIMAGE, "the running version");
  const env = { APPDIR: dirname(packagedAppDir), APPIMAGE };
  client = await startClient({ service, packaged: true, args: ["orvanedesktop://desktop?box=a"], env });
});
afterAll(async () => {
  await client?.stop();
  await service?.close();
  await rm(folder, { recursive: true, force: true });
});

/** Builds a stand-in for an AppImage: a script that starts the client with this version. */
async function buildAppImage(version: string): Promise<string> {
  const mount = join(folder, "mounted");
  const appDir = join(mount, "app");
  await cp(packagedAppDir, appDir, { recursive: true });
  await writeFile(
    join(appDir, "package.json"),
    JSON.stringify({ productName: "Orvane", version, main: "build/main.cjs" }),
  );
  // `$0` is the path at which the script itself was started, so the new client learns where its
  // own AppImage lies. `$@` hands on the arguments of the relaunch.
  const start = `exec "${process.execPath}" "${SHELL}" --packaged "${appDir}" "$@"`;
  return `#!/bin/sh\nAPPDIR="${mount}" APPIMAGE="$0" ${start}\n`;
}

test("an AppImage refuses an update that was tampered with, installs the real one and comes back with it", async () => {
  const page = await client.presented();
  // `phase` is passed on as an argument, since the inner function runs in the page and can't see
  // the outer one's variables.
  const reaches = (phase: string) =>
    client.waitForPage(
      page,
      askClient(async ({ desktopUpdater }, phase) => (await desktopUpdater.getState()).phase === phase, phase),
    );
  const file = await buildAppImage("2.0.0");
  // Lets the client settle before the menu asks for a check.
  await reaches("idle");
  await client.controls.chooseMenuItem("File", "Check for Updates…");
  const notice = await client.waitFor(({ dialogs }) => dialogs[0]);
  expect(notice.options).toMatchObject({ message: "Orvane is up to date." });
  await client.controls.answerDialog({ button: "OK" });

  // `phases` is left undeclared to make it a global of the page, which the later evaluation reads.
  // The final 0 gives the evaluation a plain result instead of what `subscribe` returns.
  await client.controls.evaluate(page, "phases = []; desktopUpdater.subscribe(({ phase }) => phases.push(phase)); 0");
  service.control.updates.publish({ version: "2.0.0", file, tamperedFile: "#!/bin/sh\nexit 1\n" });
  await client.controls.chooseMenuItem("File", "Check for Updates…");
  await reaches("error");
  // After the error there is nothing to install, so the call answers false and the client keeps
  // running.
  expect(await client.ask(page, ({ desktopUpdater }) => desktopUpdater.quitAndInstallUpdate())).toBe(false);
  // The refused download leaves no file behind. "mounted" comes from `buildAppImage`.
  expect(await readdir(folder)).toEqual(["Orvane-1.0.0.AppImage", "mounted"]);

  // The version is the same as before, so this also shows that a failed download doesn't keep the
  // client from trying that version again.
  service.control.updates.publish({ version: "2.0.0", file });
  await client.ask(page, ({ desktopUpdater }) => desktopUpdater.checkNow());
  await reaches("ready");
  // The page may be notified of its first state, "idle", once more.
  expect(await client.controls.evaluate(page, "phases.filter((phase) => phase !== 'idle')")).toEqual([
    ...["checking", "downloading", "error"],
    ...["checking", "downloading", "ready"],
  ]);
  // `void` keeps the call from waiting for an answer from a page that closes with the client.
  await client.ask(page, ({ desktopUpdater }) => void desktopUpdater.quitAndInstallUpdate());

  await client.relaunched();
  const updated = await client.presented();
  expect(await client.ask(updated, ({ desktopRuntime }) => desktopRuntime.getCompatibility().appVersion)).toBe("2.0.0");
  // The link that started the client the first time isn't opened again.
  expect(await client.controls.evaluate(updated, "location.search")).toBe("");
  // The update takes the place of the old file under its old name, so the name still says 1.0.0
  // although 2.0.0 runs.
  expect(await readdir(folder)).toEqual(["Orvane-1.0.0.AppImage", "mounted"]);
});
