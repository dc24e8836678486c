import type { DesktopUpdaterState } from "../../updates/desktop-updater.ts";
import { event, request } from "./channel.ts";
import { asSent } from "./event-readers.ts";

/** The updater's state as pages see it: while local setup work is active, an install request is refused. */
export type PageUpdaterState = DesktopUpdaterState & { localSetupWorkActive: boolean };

/** `desktopUpdater` */
export const updaterChannels = {
  getState: request<() => PageUpdaterState>("desktop-updater:get-state"),
  checkNow: request<() => boolean>("desktop-updater:check-now"),
  quitAndInstallUpdate: request<() => boolean>("desktop-updater:quit-and-install"),
  subscribe: event("desktop-updater:changed", asSent<PageUpdaterState>()),
};
