import { createDesktopLinuxUpdater, type DesktopLinuxUpdaterDeps } from "./desktop-linux-updater.ts";
import { createUnavailableDesktopUpdater, type DesktopUpdater } from "./desktop-updater.ts";

/** The one updater of the process. */
export function createPlatformDesktopUpdater(
  deps: Pick<DesktopLinuxUpdaterDeps, "app" | "captureException">,
): DesktopUpdater {
  return process.platform === "linux" ? createDesktopLinuxUpdater(deps) : createUnavailableDesktopUpdater();
}
