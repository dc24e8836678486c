/*
 * Builds the state that pages receive from settings of unknown shape, and passes on the functions
 * that patch and reset sections. The settings are normalised first, and the theme and the
 * terminals' scheme are then worked out from the result and the system's colours.
 */
import type { DesktopSecurityState } from "../security/desktop-security.ts";
import { getDesktopColorSchemeById, listDesktopColorSchemes, type TerminalColorScheme } from "./color-schemes.ts";
import { type DesktopSettings, normalizeDesktopSettings } from "./desktop-settings.ts";
import {
  type EffectiveThemeMode,
  resolveEffectiveDesktopThemeMode,
  resolveEffectiveSchemeId,
} from "./effective-appearance.ts";

export { applyDesktopSettingsPatch, type DesktopSettingsPatch } from "./settings-patch.ts";
export {
  type DesktopSettingsResetSection,
  type DesktopSettingsSectionId,
  resetDesktopSettingsSection,
} from "./settings-reset.ts";

/** What pages receive after every change. */
export interface DesktopSettingsState {
  settings: DesktopSettings;
  colorSchemes: TerminalColorScheme[];
  /** Whether the operating system shows dark colours. */
  prefersDark: boolean;
  effectiveThemeMode: EffectiveThemeMode;
  /** The terminals' colours, without the user's own background, which each page applies itself. */
  effectiveColorScheme: TerminalColorScheme;
  security?: DesktopSecurityState;
}

export interface DesktopSettingsPayloadInput {
  /**
   * May be anything, even null, which stands for the defaults.
   */
  settings: unknown;
  prefersDark: boolean;
  platform?: NodeJS.Platform;
  /**
   * Without a value, the state has no `security` key at all, rather than one that is undefined.
   */
  security?: DesktopSecurityState;
}

export function buildDesktopSettingsPayload({
  settings: document,
  prefersDark,
  platform = process.platform,
  security,
}: DesktopSettingsPayloadInput): DesktopSettingsState {
  // The theme and scheme below are resolved from this result and not from the raw input, which may
  // lack whole sections.
  const settings = normalizeDesktopSettings(document, platform);
  return {
    settings,
    colorSchemes: listDesktopColorSchemes(),
    prefersDark,
    effectiveThemeMode: resolveEffectiveDesktopThemeMode(settings, prefersDark),
    effectiveColorScheme: getDesktopColorSchemeById(resolveEffectiveSchemeId(settings, prefersDark)),
    ...(security && { security }),
  };
}
