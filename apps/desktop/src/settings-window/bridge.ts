import { settingsChannels } from "../bridge/contract/settings.ts";
import type { PageObject } from "../bridge/page/page-object.ts";

const { updateSection: _mainWindowOnly, ...channels } = settingsChannels;

export const settingsWindowChannels = channels;

/** `desktopSettings`: all that the settings page reaches of the client. */
export type DesktopSettingsBridge = PageObject<typeof settingsWindowChannels>;
