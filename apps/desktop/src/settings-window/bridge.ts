import { settingsChannels } from "../main-runtime/bridge/contract/settings.ts";
import type { PageObject } from "../main-runtime/bridge/page/page-object.ts";

const { updateSection: _mainWindowOnly, ...channels } = settingsChannels;

export const settingsWindowChannels = channels;

/** `desktopSettings`: all that the settings page reaches of the client. */
export type DesktopSettingsBridge = PageObject<typeof settingsWindowChannels>;
