/*
 * Ties the page's controls to single values in the settings, in both directions. `show` writes the
 * settings into the controls, and a user's input goes out through `edit` as a pointer with its new
 * value. The last settings shown also tell which type an input must be converted to. While a text
 * or number field is being typed in, `show` skips it; when typing stops, the field is redrawn from
 * those settings.
 */
import type { DesktopSettings } from "../settings/desktop-settings.ts";
import { findAll, findElement } from "./find-element.ts";
import type { SettingsEdits } from "./settings-editor.ts";
import type { SettingsPointer } from "./settings-pointer.ts";

type Control = HTMLInputElement | HTMLSelectElement;

/** Where each control's value is in the settings, by the control's id or, for radio buttons, their group's name. */
const CONTROL_POINTERS = {
  appThemeMode: "/app/appearance/themeMode",
  workbenchDefaultLayout: "/app/workbench/defaultLayout",
  workbenchThreadProviderLogos: "/app/workbench/threadList/showProviderLogos",
  workbenchCodexFollowUpMode: "/app/workbench/codex/followUpMode",
  appUnreadBadge: "/app/notifications/unreadBadge",
  threadReadyNotificationMode: "/app/notifications/threadReadyNotificationMode",
  threadReadyNotificationSound: "/app/notifications/playSound",
  appBrowserPasskeyForwarding: "/app/browser/passkeyForwarding",
  fontFamily: "/terminal/appearance/fontFamily",
  fontSize: "/terminal/appearance/fontSize",
  lineHeight: "/terminal/appearance/lineHeight",
  fontWeight: "/terminal/appearance/fontWeight",
  fontWeightBold: "/terminal/appearance/fontWeightBold",
  letterSpacing: "/terminal/appearance/letterSpacing",
  minimumContrastRatio: "/terminal/appearance/minimumContrastRatio",
  cursorStyle: "/terminal/appearance/cursorStyle",
  cursorBlink: "/terminal/appearance/cursorBlink",
  colorSchemeMode: "/terminal/colorScheme/mode",
  darkSchemeId: "/terminal/colorScheme/darkSchemeId",
  lightSchemeId: "/terminal/colorScheme/lightSchemeId",
  scrollback: "/terminal/behavior/scrollback",
  wordSeparator: "/terminal/behavior/wordSeparator",
  drawBoldTextInBrightColors: "/terminal/behavior/drawBoldTextInBrightColors",
  copyOnSelect: "/terminal/behavior/copyOnSelect",
  bellAudible: "/terminal/behavior/bell/audible",
  bellVisual: "/terminal/behavior/bell/visual",
  bellVisualOnlyWhenMuted: "/terminal/behavior/bell/visualOnlyWhenAudibleBellDisabled",
  bellRequestAppAttention: "/terminal/behavior/bell/requestAppAttention",
} satisfies Record<string, SettingsPointer>;

const FONT_WEIGHT_OPTIONS = [300, 400, 500, 600, 700, 800];

/** Connects every control that shows one value of the settings. */
export function createSettingControls(edit: (edits: SettingsEdits) => void) {
  let shown: DesktopSettings | undefined;
  /** The field being typed in: a saved value comes back clamped, and must not replace a half-typed number. */
  let typedIn: Control | undefined;

  // A radio group yields several controls with the same pointer. `findAll` throws when a name
  // matches nothing, so an entry without its control on the page fails at once.
  const controls = Object.entries(CONTROL_POINTERS).flatMap(([name, pointer]) => {
    const named = findAll(`#${name}, input[name="${name}"]`, HTMLElement) as Control[];
    return named.map((control) => ({ control, pointer }));
  });
  for (const { control, pointer } of controls) connect(control, pointer);
  // The weights are filled in before the first `show`, because a select can't take a value for
  // which it has no option.
  for (const id of ["fontWeight", "fontWeightBold"]) {
    fillOptions(
      findElement(id, HTMLSelectElement),
      FONT_WEIGHT_OPTIONS.map((weight) => ({ value: String(weight), text: String(weight) })),
    );
  }
  return { show };

  function show(settings: DesktopSettings): void {
    shown = settings;
    for (const { control, pointer } of controls) showValue(control, readValue(settings, pointer));
  }

  function connect(control: Control, pointer: SettingsPointer): void {
    // Typed fields report on each keystroke, the others once a choice is made.
    const isTyped = control instanceof HTMLInputElement && (control.type === "number" || control.type === "text");
    control.addEventListener(isTyped ? "input" : "change", () => {
      if (isTyped) typedIn = control;
      // A control's value is text, so the type of the value now in the settings decides whether it
      // is converted: where that is a number, "14" is sent as 14.
      const value = readControl(control, typeof readValue(shown, pointer));
      // Nothing is sent for incomplete input, so the settings keep their last valid value.
      if (value === undefined) return;
      const isPasskeyChoice = pointer === CONTROL_POINTERS.appBrowserPasskeyForwarding;
      // Choosing a passkey mode also records, in the same edit, that the user has been prompted.
      edit({ [pointer]: value, ...(isPasskeyChoice && { "/app/browser/passkeyForwardingPrompted": true }) });
    });
    if (!isTyped) return;
    control.addEventListener("change", stopTyping);
    // Text that is typed and undone fires `blur`, but no `change` event. If only the window loses the focus, the
    // control stays active, and typing continues.
    control.addEventListener("blur", () => document.activeElement !== control && stopTyping());
  }

  function stopTyping(): void {
    // Has to come before `show`, which would otherwise skip this field. The redraw replaces what
    // was typed with the saved value: if 500 was clamped to 72, the field now changes to 72.
    typedIn = undefined;
    if (shown) show(shown);
  }

  function showValue(control: Control, value: unknown): void {
    if (control === typedIn) return;
    // Values arrive as unknown, so only a real true ticks the box; a missing value leaves it
    // empty.
    if (control.type === "checkbox") (control as HTMLInputElement).checked = value === true;
    else if (control.type === "radio") (control as HTMLInputElement).checked = control.value === value;
    // Setting even an equal text would move the cursor.
    else if (control.value !== String(value)) control.value = String(value);
  }
}

export function fillOptions(select: HTMLSelectElement, options: readonly { value: string; text: string }[]): void {
  // Compares length, order, values and texts. An equal list is left alone, since replacing the
  // options would discard the current selection; after a real change the caller has to set the
  // select's value again.
  const isFilled =
    select.options.length === options.length &&
    options.every(({ value, text }, index) => {
      const option = select.options[index]!;
      return option.value === value && option.text === text;
    });
  if (!isFilled) select.replaceChildren(...options.map(({ value, text }) => new Option(text, value)));
}

/** Returns undefined for incomplete input, such as a lone minus sign. */
function readControl(control: Control, type: string): unknown {
  if (control.type === "checkbox") return (control as HTMLInputElement).checked;
  if (type !== "number") return control.value;
  const number = Number(control.value);
  // `badInput` is needed besides the number check: for text that it can't parse, a number field
  // reports an empty value, which `Number` would turn into 0.
  return control.validity.badInput || !Number.isFinite(number) ? undefined : number;
}

/**
 * The pointer begins with a slash, so splitting "/terminal/appearance/fontSize" gives an empty
 * first piece, which is dropped before the three steps are followed. Missing settings or a missing
 * step inside give undefined instead of an error.
 */
function readValue(settings: DesktopSettings | undefined, pointer: string): unknown {
  return pointer
    .split("/")
    .slice(1)
    .reduce((inner: unknown, step) => (inner as Record<string, unknown> | undefined)?.[step], settings);
}
