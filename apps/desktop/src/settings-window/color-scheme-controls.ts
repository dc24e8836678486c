import type { TerminalColorScheme } from "../settings/color-schemes.ts";
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import { findElement } from "./find-element.ts";
import { fillOptions } from "./setting-controls.ts";
import type { SettingsEdits } from "./settings-editor.ts";

type Slot = "dark" | "light";

const FALLBACK_BACKGROUNDS = { dark: "#09090b", light: "#ffffff" };

/** The controls of one card of the terminal colours, the dark or the light one. */
export function createColorSchemeControls(slot: Slot, edit: (edits: SettingsEdits) => void) {
  const name = slot === "dark" ? "Dark" : "Light";
  const preset = findElement(`${slot}SchemeId`, HTMLSelectElement);
  const background = findElement(`${slot}BackgroundColor`, HTMLInputElement);
  const usePreset = findElement(`use${name}PresetBackground`, HTMLButtonElement);
  let schemeId = "";

  // Backgrounds are saved per preset. If both cards use the same preset, they share its background.
  const editBackground = (color?: string) => edit({ [`/terminal/colorScheme/backgroundOverrides/${schemeId}`]: color });
  background.addEventListener("input", () => editBackground(background.value));
  background.addEventListener("change", () => editBackground(background.value));
  usePreset.addEventListener("click", () => {
    editBackground();
    // Moves the focus away: the button is about to be disabled, and would lose it.
    background.focus();
  });
  return { show };

  /** Fills the preset list, so it has to run before the list's value is set. */
  function show({ settings, colorSchemes }: DesktopSettingsState): void {
    const { backgroundOverrides, [`${slot}SchemeId` as const]: selectedId } = settings.terminal.colorScheme;
    schemeId = selectedId;
    fillOptions(
      preset,
      colorSchemes.map(({ id, name }) => ({ value: id, text: name })),
    );
    const override = backgroundOverrides[schemeId];
    background.value = override ?? findScheme(colorSchemes, schemeId)?.background ?? FALLBACK_BACKGROUNDS[slot];
    usePreset.disabled = override === undefined;
  }
}

export function findScheme(schemes: readonly TerminalColorScheme[], id: string): TerminalColorScheme | undefined {
  return schemes.find((scheme) => scheme.id === id);
}
