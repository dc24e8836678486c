import { describeError } from "@orvane/forgebay-core/describe-error";
import type { PlatformApp } from "../platform/app.ts";
import type { DesktopUpdater } from "../updates/desktop-updater.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { QuitSequence } from "./quit-sequence.ts";

export interface RestartDeps {
  app: Pick<PlatformApp, "relaunch">;
  /** The AppImage that the client runs from, if any. */
  appImagePath: string | null;
  /** The client's program and arguments, as in `process.argv`, without the link that it was started with. */
  argv: readonly string[];
  quit: Pick<QuitSequence, "log" | "requestAppQuit" | "state">;
  relaunchAppImageAfterExit(launch: { appImagePath: string; args: readonly string[] }): void;
  updater: Pick<DesktopUpdater, "getState" | "requestQuitAndInstall">;
}

/** Ends the client and starts it again: as the new version when an update waits, else as the same build. */
export function createAppRestart(deps: RestartDeps) {
  const { app, appImagePath, argv, quit, relaunchAppImageAfterExit, updater } = deps;
  return function requestAppRestart({ source = "unknown" } = {}): boolean {
    const { state } = quit;
    const fields = () => ({ requestedSource: source, ...quit.log.getQuitLogContext() });
    if (state.restartRequestedOnQuit) {
      console.info(LOG_TAG, "desktop restart already requested", fields());
      return true;
    }
    if (updater.getState().phase === "ready" && updater.requestQuitAndInstall()) {
      state.restartRequestedOnQuit = true;
      console.info(LOG_TAG, "desktop restart requested", { installUpdate: true, ...fields() });
      // The updater starts the new version itself; a relaunch from here would race it.
      quit.requestAppQuit({ allowRelaunch: true, source });
      return true;
    }
    state.restartRequestedOnQuit = true;
    try {
      // The platform's relaunch can't start an AppImage, whose mount ends with this process.
      const args = argv.slice(1);
      if (appImagePath) relaunchAppImageAfterExit({ appImagePath, args });
      else app.relaunch({ args });
    } catch (error) {
      state.restartRequestedOnQuit = false;
      console.error(LOG_TAG, "desktop restart failed", { error: describeError(error), ...fields() });
      return false;
    }
    console.info(LOG_TAG, "desktop restart requested", fields());
    quit.requestAppQuit({ source });
    return true;
  };
}
