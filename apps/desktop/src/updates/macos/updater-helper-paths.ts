import { join, resolve } from "node:path";

export const HELPER_APP_NAME = "OrvaneSparkleUpdater.app";
export const HELPER_EXECUTABLE_NAME = "OrvaneSparkleUpdater";

/** The installed client, as the user sees it; its resources lie two folders below. */
export function resolveDesktopUpdaterAppBundlePath(resourcesPath: string): string {
  return resolve(resourcesPath, "..", "..");
}

export function resolveDesktopUpdaterHelperBundlePath(resourcesPath: string): string {
  return resolve(resourcesPath, "..", "Helpers", HELPER_APP_NAME);
}

export function resolveDesktopUpdaterHelperExecutablePath(resourcesPath: string): string {
  return join(resolveDesktopUpdaterHelperBundlePath(resourcesPath), "Contents", "MacOS", HELPER_EXECUTABLE_NAME);
}
