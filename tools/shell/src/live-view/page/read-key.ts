import type { KeyPress } from "../../browser/input/keys.ts";

export const IS_MAC = /^Mac/.test(navigator.platform);

/** Chromium's names for the editing commands that only Macs have on these keys. */
const MAC_COMMANDS: Record<string, string[]> = {
  "Alt+ArrowLeft": ["MoveWordLeft"],
  "Alt+ArrowRight": ["MoveWordRight"],
  "Alt+ArrowUp": ["MoveBackward", "MoveToBeginningOfParagraph"],
  "Alt+ArrowDown": ["MoveForward", "MoveToEndOfParagraph"],
  "Alt+Backspace": ["DeleteWordBackward"],
  "Alt+Delete": ["DeleteWordForward"],
  "Alt+Enter": ["InsertNewline"],
  "Meta+ArrowLeft": ["MoveToBeginningOfLine"],
  "Meta+ArrowRight": ["MoveToEndOfLine"],
  "Meta+ArrowUp": ["MoveToBeginningOfDocument"],
  "Meta+ArrowDown": ["MoveToEndOfDocument"],
  "Meta+Backspace": ["DeleteToBeginningOfLine"],
};

/** Translates a key for the client, where Control does what the Command key of a Mac does. */
export function readKey(event: KeyboardEvent, isMac = IS_MAC): KeyPress {
  const { altKey, code, ctrlKey, key, keyCode, metaKey, shiftKey: shift } = event;
  const text = readText(event, isMac);
  const control = !text && (ctrlKey || (isMac && metaKey));
  const press = { alt: altKey && !text, control, meta: metaKey && !isMac, shift, key, code, keyCode, text };
  const latin = String.fromCharCode(keyCode);
  // Shortcuts go by Latin letters and digits. `keyCode` has them even on keyboards that type other characters.
  if (control && key > "~" && /[A-Z\d]/.test(latin)) press.key = shift ? latin : latin.toLowerCase();
  if (!isMac) return press;
  if (key === "Meta") return { ...press, key: "Control", keyCode: 17 };
  const name = `${altKey ? "Alt+" : ""}${metaKey ? "Meta+" : ""}${key}`;
  // Copies with Control+Insert: Control+C would end what runs in a terminal.
  if (name === "Meta+c") return { ...press, key: "Insert", code: "Insert", keyCode: 45 };
  const commands = MAC_COMMANDS[name]?.map((command) =>
    shift && command.startsWith("Move") ? `${command}AndModifySelection` : command,
  );
  return { ...press, commands };
}

/** What the key types, if anything. */
function readText(event: KeyboardEvent, isMac: boolean): string | undefined {
  const { altKey, ctrlKey, key, metaKey } = event;
  const isShortcut = ctrlKey || metaKey || (altKey && (!isMac || key === "Enter"));
  if (key === "Enter") return isShortcut ? undefined : "\r";
  // With AltGr, which may count as Control and Alt, some keyboards type characters.
  if (isShortcut && !event.getModifierState("AltGraph")) return undefined;
  // Names of keys, such as "Tab", begin with two letters. Text doesn't, even with two characters after a dead key.
  return /^\w\w/.test(key) ? undefined : key;
}
