import { settingsChannels } from "../bridge/contract/settings.ts";
import type { PageObject } from "../bridge/page/page-object.ts";

const { updateSection: _mainWindowOnly, ...channels } = settingsChannels;

export const settingsWindowChannels = channels;

/** `desktopSettings`, the settings page's only access to the client. */
export type DesktopSettingsBridge = PageObject<typeof settingsWindowChannels>;
