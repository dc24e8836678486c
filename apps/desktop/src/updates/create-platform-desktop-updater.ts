import { createUnavailableDesktopUpdater, type DesktopUpdater } from "./desktop-updater.ts";

/** The one updater of the process. */
export function createPlatformDesktopUpdater(): DesktopUpdater {
  return createUnavailableDesktopUpdater();
}
