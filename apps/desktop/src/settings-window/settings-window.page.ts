/*
 * Connects the settings page's controls to the settings editor and the main process. Controls
 * report changes to the editor, which calls `render` with a complete state after each edit and
 * each state that arrives; `render` then updates all controls, notes and previews from it. The
 * state itself stays in the editor, and only the font list and the terminal widget, which load
 * later, are kept here. The elements and controls have to exist before `start` runs, because
 * `render` uses them.
 */
import type { DesktopSettingsState } from "../settings/settings-state.ts";
import { normalizeTerminalSettings } from "../settings/terminal-settings.ts";
import type { DesktopSettingsBridge } from "./bridge.ts";
import { createColorSchemeControls, findScheme } from "./color-scheme-controls.ts";
import { describeSettings } from "./describe-settings.ts";
import { failureText } from "./failure-text.ts";
import { findElement } from "./find-element.ts";
import { listFontFamilyOptions } from "./font-family-options.ts";
import { createSectionTabs } from "./section-tabs.ts";
import { createServerAddress } from "./server-address.ts";
import { createSettingControls, fillOptions } from "./setting-controls.ts";
import { createSettingsEditor, type SettingsEdits } from "./settings-editor.ts";
import { createStatusLine } from "./status-line.ts";
import { createTerminalPreview, loadPreviewTerminalModules, type TerminalWidget } from "./terminal-preview.ts";

const bridge = (window as { desktopSettings?: DesktopSettingsBridge }).desktopSettings;
/**
 * Stands in for requests when there is no bridge. The editor catches the rejection and shows its
 * message in the status line.
 */
const unavailable = () => Promise.reject(new Error("Desktop app settings are unavailable."));

let fontFamilies: string[] = [];
let widget: TerminalWidget | undefined;

const status = createStatusLine();
const editor = createSettingsEditor({
  bridge: bridge ?? { save: unavailable, resetSection: unavailable },
  onChange: render,
  setStatus: status.set,
});
const edit = (edits: SettingsEdits) => editor.edit(edits);

const fontFamily = findElement("fontFamily", HTMLSelectElement);
const bellVisualOnlyWhenMuted = findElement("bellVisualOnlyWhenMuted", HTMLInputElement);
const controls = createSettingControls(edit);
const colorSchemeControls = [createColorSchemeControls("dark", edit), createColorSchemeControls("light", edit)];
const serverAddress = createServerAddress({ save: editor.saveServerBaseUrl });
const typographyPreview = createTerminalPreview("terminalTypographyPreview");
const darkPreview = createTerminalPreview("darkPreview");
const lightPreview = createTerminalPreview("lightPreview");
/**
 * A hidden panel's previews are not drawn, so they have to be drawn when its tab is activated.
 */
const tabs = createSectionTabs({ onActivated: drawPreviews });

findElement("restoreDefaults", HTMLButtonElement).addEventListener("click", () => void restoreDefaults());
findElement("close", HTMLButtonElement).addEventListener("click", () => void close());
// Sends the last edits without waiting: closing from the title bar leaves no time for an answer.
window.addEventListener("beforeunload", () => void editor.sendAtOnce());

// Without a bridge no state ever arrives, and the editor ignores edits until one has.
if (bridge) void start(bridge);
else status.set("Desktop app settings are unavailable.", "error");

/**
 * Loads the state, the fonts and the terminal in separate steps, so that the page can still be
 * used if one of them fails.
 */
async function start({ getState, listFonts, subscribe, ...rest }: DesktopSettingsBridge): Promise<void> {
  try {
    // Subscribing before asking for the state leaves no gap in which a change could be missed.
    subscribe(editor.receive);
    editor.receive(await getState());
  } catch (error) {
    status.set(failureText(error, "Failed to load Desktop app settings."), "error");
  }
  // Not awaited, so a slow font list doesn't hold up the previews.
  listFonts().then(
    (families) => {
      fontFamilies = families;
      renderCurrent();
    },
    // On failure, the list offers only the selected family.
    () => {},
  );
  try {
    widget = await loadPreviewTerminalModules(rest);
    // The state has usually been rendered by now without a widget, so the previews need another
    // drawing.
    drawPreviews();
  } catch (error) {
    status.set(failureText(error, "Failed to load terminal preview."), "error");
  }
}

async function restoreDefaults(): Promise<void> {
  // Read before the request, since the user may switch tabs while it is under way.
  const { id, pointers, resetLabel } = tabs.getActive();
  const isRestored = await editor.resetSection(id, pointers, `${resetLabel} defaults restored.`);
  // A typed server address is not among the editor's unsaved edits, so the reset doesn't discard
  // it. After a failed reset it is kept.
  if (isRestored && id === "appDevOnly") serverAddress.forgetTyped();
}

let hasTriedToClose = false;

async function close(): Promise<void> {
  // A second click closes at once: the user has read why the last edit could not be saved, or has waited long enough.
  const waitsForEdits = !hasTriedToClose;
  // Set before waiting, so that a second click gets through while the first is still in `flush`.
  hasTriedToClose = true;
  if (!waitsForEdits || (await editor.flush())) window.close();
}

/**
 * Renders again when something other than the settings has changed, such as the font list. Does
 * nothing before the first state.
 */
function renderCurrent(): void {
  const state = editor.getState();
  if (state) render(state);
}

function render(state: DesktopSettingsState): void {
  const { settings } = state;
  document.documentElement.dataset.theme = state.effectiveThemeMode;
  // A state without security information counts as development, so the tab is hidden only for
  // "prod".
  tabs.showDevelopmentTab(state.security?.runtimeProfile !== "prod");
  serverAddress.show(state);
  for (const { show } of colorSchemeControls) show(state);
  // Filled before the controls are updated, because a list can only select an option that it
  // contains.
  fillOptions(
    fontFamily,
    listFontFamilyOptions(fontFamilies, settings.terminal.appearance.fontFamily).map((name) => ({
      value: name,
      text: name,
    })),
  );
  controls.show(settings);
  bellVisualOnlyWhenMuted.disabled = !settings.terminal.behavior.bell.visual;
  // The keys are the ids of the elements that take the texts.
  for (const [id, text] of Object.entries(describeSettings(state))) findElement(id, HTMLElement).textContent = text;
  drawPreviews();
}

/** Only the previews on the visible panel are drawn. */
function drawPreviews(): void {
  const state = editor.getState();
  if (!state) return;
  // Half-typed numbers are drawn as they will be saved. The platform only decides the defaults for missing values.
  const terminal = normalizeTerminalSettings(state.settings.terminal, "linux");
  typographyPreview.draw(widget, state.effectiveColorScheme, terminal);
  // These two show the chosen dark and light presets, whichever of them is in effect.
  darkPreview.draw(widget, findScheme(state.colorSchemes, terminal.colorScheme.darkSchemeId), terminal);
  lightPreview.draw(widget, findScheme(state.colorSchemes, terminal.colorScheme.lightSchemeId), terminal);
}
