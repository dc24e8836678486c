import Module from "node:module";
import { dirname, join } from "node:path";
import { findOwnTemporaryFolder } from "@orvane/forgebay-core/find-own-temporary-folder";
import { announceRun } from "./announce-run.ts";
import { readAppManifest } from "./app-manifest.ts";
import { createBrowser } from "./browser/create-browser.ts";
import { createControls } from "./control/create-controls.ts";
import { serveControls } from "./control/serve-controls.ts";
import { createElectron } from "./electron.ts";
import { endWithOwner } from "./end-with-owner.ts";
import type { LaunchArguments } from "./launch-arguments.ts";
import { createPerson } from "./person/create-person.ts";
import { provideElectron } from "./provide-electron.ts";
import { refuseArchives } from "./refuse-archives.ts";

/** Starts Chromium and, beside it, the client. */
export function runClient(launch: LaunchArguments): void {
  const { DESKTOP_CDP_PORT, ORVANE_BROWSER, ORVANE_SHELL_DEBUGGERS } = process.env;
  const { ORVANE_SHELL_ATTENDED, ORVANE_SHELL_OWNER, ORVANE_SHELL_SOCKET, ORVANE_SHELL_SURROUNDINGS } = process.env;
  const manifest = readAppManifest(launch.appDir);
  const { electron, outside, launchBrowser } = createElectron({
    launch,
    manifest,
    createBrowser,
    browserCommand: ORVANE_BROWSER,
    allowDebuggers: !!(DESKTOP_CDP_PORT || ORVANE_SHELL_DEBUGGERS),
  });
  // Chromium takes longest: it starts while the client loads.
  launchBrowser().catch((error) => {
    console.error(error instanceof Error ? error.message : error);
    if (String(error).includes("ENOENT")) console.error('Install Chromium, on Debian with "apt-get install chromium".');
    process.exit(1);
  });

  const controls = createControls(outside);
  if (ORVANE_SHELL_SURROUNDINGS) controls.setSurroundings(JSON.parse(ORVANE_SHELL_SURROUNDINGS));
  // A test that brings its own socket stands in for the person. Otherwise a person uses the live page.
  const person = createPerson(electron as never, { isAlone: !!ORVANE_SHELL_SOCKET && !ORVANE_SHELL_ATTENDED });
  const socket = ORVANE_SHELL_SOCKET ?? join(findOwnTemporaryFolder(), `shell-${process.pid}`);
  serveControls({ ...person, ...controls }, socket);
  announceRun(outside, controls);

  provideElectron(electron);
  refuseArchives();
  process.on("uncaughtException", (error) => {
    // As in Electron, the process goes on. A client with a listener of its own reports the error itself.
    if (process.listenerCount("uncaughtException") > 1) return;
    electron.dialog.showErrorBox("A JavaScript error occurred in the main process", error.stack ?? String(error));
  });
  Object.assign(process, { resourcesPath: dirname(launch.appDir) });
  process.argv = [process.execPath, ...(launch.packaged ? [] : [launch.appDir]), ...launch.args];
  if (ORVANE_SHELL_OWNER) endWithOwner(Number(ORVANE_SHELL_OWNER), () => electron.app.exit(1));
  process.once("SIGINT", electron.app.quit);
  // These signals often come twice: to the whole process group, and again from the parent, which passes them on. The
  // second must not kill the process while it quits.
  for (const signal of ["SIGHUP", "SIGTERM"] as const) process.on(signal, electron.app.quit);
  (Module as unknown as { runMain(main: string): void }).runMain(manifest.main);
  setImmediate(outside.app.becomeReady);
}
