import { createDesktopLinuxUpdater, type DesktopLinuxUpdaterDeps } from "./desktop-linux-updater.ts";
import type { DesktopUpdater } from "./desktop-updater.ts";
import { createDesktopUpdater, type DesktopUpdaterDeps } from "./macos/create-desktop-updater.ts";

/** Creates the updater for this operating system. The client has only one. */
export function createPlatformDesktopUpdater(
  deps: Pick<DesktopLinuxUpdaterDeps, "argv"> & Pick<DesktopUpdaterDeps, "app" | "captureException">,
): DesktopUpdater {
  return process.platform === "linux" ? createDesktopLinuxUpdater(deps) : createDesktopUpdater(deps);
}
