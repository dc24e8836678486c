import { expect, test } from "vitest";
import { readKey } from "./read-key.ts";

const ctrlKey = true;
const altKey = true;
const metaKey = true;
const shiftKey = true;

test.each([
  ["Mac", "goes one word back", { key: "ArrowLeft", altKey }, "Alt ArrowLeft: MoveWordLeft"],
  [
    "Mac",
    "selects the rest of the line",
    { key: "ArrowRight", metaKey, shiftKey },
    "Control ArrowRight: MoveToEndOfLineAndModifySelection",
  ],
  ["Mac", "deletes a word", { key: "Backspace", altKey, shiftKey }, "Alt Backspace: DeleteWordBackward"],
  ["Mac", "copies, and ends nothing in a terminal", { key: "c", metaKey }, "Control Insert"],
  ["Mac", "begins a new line in a terminal", { key: "Enter", altKey }, "Alt Enter: InsertNewline"],
  ["Mac", "types with Option", { key: "@", altKey }, "@ types @"],
  ["PC", "is left to the page", { key: "ArrowLeft", altKey }, "Alt ArrowLeft"],
  ["PC", "pastes on a Russian keyboard", { key: "м", keyCode: 86, ctrlKey }, "Control v"],
  ["PC", "resets the zoom on a French keyboard", { key: "à", keyCode: 48, ctrlKey }, "Control 0"],
  ["PC", "has no letter but its own", { key: "ö", keyCode: 192, ctrlKey }, "Control ö"],
  ["PC", "types with AltGr", { key: "€", keyCode: 69, ctrlKey, altKey, getModifierState: () => true }, "€ types €"],
])("a key at a %s %s", (computer, _what, event: object, expected) => {
  const held = { getModifierState: () => false, ...event } as unknown as KeyboardEvent;
  const { alt, control, key, text, commands } = readKey(held, computer === "Mac");
  const press = [control && "Control", alt && "Alt", key, text && `types ${text}`].filter(Boolean).join(" ");
  expect([press, ...(commands ?? [])].join(": ")).toBe(expected);
});
