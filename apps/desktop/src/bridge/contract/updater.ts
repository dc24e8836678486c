import type { DesktopUpdaterState } from "../../updates/desktop-updater.ts";
import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** The updater's state, and whether local setup work is active: until it ends, install requests are refused. */
export type PageUpdaterState = DesktopUpdaterState & { localSetupWorkActive: boolean };

/** Channels that `desktopUpdater` offers to the page directly. */
export const updaterChannels = {
  getState: request<() => PageUpdaterState>("desktop-updater:get-state"),
  checkNow: request<() => boolean>("desktop-updater:check-now"),
  quitAndInstallUpdate: request<() => boolean>("desktop-updater:quit-and-install"),
  subscribe: event("desktop-updater:changed", asSent<PageUpdaterState>()),
};
