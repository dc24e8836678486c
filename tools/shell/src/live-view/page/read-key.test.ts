/*
 * Runs `readKey` on a table of key presses for Macs and PCs, and compares a short written form of
 * each result with the expected one.
 */
import { expect, test } from "vitest";
import { readKey } from "./read-key.ts";

const ctrlKey = true;
const altKey = true;
const metaKey = true;
const shiftKey = true;

// Each row has the computer, the rule, the event's fields and the expected form. Key code 86 is
// "V", so the Russian key becomes "v", while 192 is no Latin letter or digit and "ö" stays.
test.each([
  ["Mac", "Option+Left goes one word back", { key: "ArrowLeft", altKey }, "Alt ArrowLeft: MoveWordLeft"],
  [
    "Mac",
    "Command+Shift+Right selects the rest of the line",
    { key: "ArrowRight", metaKey, shiftKey },
    "Control ArrowRight: MoveToEndOfLineAndModifySelection",
  ],
  [
    "Mac",
    "Option+Shift+Backspace deletes a word",
    { key: "Backspace", altKey, shiftKey },
    "Alt Backspace: DeleteWordBackward",
  ],
  ["Mac", "Command+C copies, and ends nothing in a terminal", { key: "c", metaKey }, "Control Insert"],
  ["Mac", "Option+Enter begins a new line in a terminal", { key: "Enter", altKey }, "Alt Enter: InsertNewline"],
  ["Mac", "Option types special characters", { key: "@", altKey }, "@ types @"],
  ["PC", "Alt+Left is left to the page", { key: "ArrowLeft", altKey }, "Alt ArrowLeft"],
  ["PC", "Control+V pastes on a Russian keyboard", { key: "м", keyCode: 86, ctrlKey }, "Control v"],
  ["PC", "Control+0 resets the zoom on a French keyboard", { key: "à", keyCode: 48, ctrlKey }, "Control 0"],
  ["PC", "Control+Ö keeps its letter", { key: "ö", keyCode: 192, ctrlKey }, "Control ö"],
  [
    "PC",
    "AltGr types special characters",
    { key: "€", keyCode: 69, ctrlKey, altKey, getModifierState: () => true },
    "€ types €",
  ],
])("on a %s, %s", (computer, _what, event: object, expected) => {
  // A row names only the fields that matter. Its own `getModifierState` comes later in the spread
  // and wins, as in the AltGr row.
  const held = { getModifierState: () => false, ...event } as unknown as KeyboardEvent;
  // The second argument replaces the check of the real platform, so both kinds of rows run on any
  // machine.
  const { alt, control, key, text, commands } = readKey(held, computer === "Mac");
  // Shift and Meta are left out of this form, so a wrong value there wouldn't fail a row.
  const press = [control && "Control", alt && "Alt", key, text && `types ${text}`].filter(Boolean).join(" ");
  expect([press, ...(commands ?? [])].join(": ")).toBe(expected);
});
