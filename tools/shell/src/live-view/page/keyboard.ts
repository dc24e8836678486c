import { giveFiles } from "./give-files.ts";
import type { Link } from "./link.ts";
import { IS_MAC, readKey } from "./read-key.ts";

export interface Keyboard {
  /** Takes the keys, with composed characters listed at this place. */
  take(at?: { x: number; y: number }): void;
  /** The client has put this on its clipboard. */
  noteCopied(content: { text?: string; png?: string }): void;
}

const COPY_PATIENCE_MS = 2_000;
const PASTE = new KeyboardEvent("keydown", { key: "Insert", code: "Insert", keyCode: 45, shiftKey: true });
/** A dead key and the next one type a letter or, where they make none, two characters. Emoji have surrogates. */
const DEAD_KEY_TEXT = /^[^\ud800-\udfff]{1,2}$/;

/** A field that nobody sees takes the keys, as only a field gets composed characters and what is pasted. */
export function createKeyboard(field: HTMLTextAreaElement, link: Link): Keyboard {
  let pasting: KeyboardEvent | null = null;
  /** Leaves out Shift and its like. */
  let last: KeyboardEvent | null = null;
  let onCopied: ((text: Blob) => void) | null = null;

  field.onkeydown = field.onkeyup = (event) => {
    const { isComposing, key, keyCode, type } = event;
    const isDown = type === "keydown";
    const isAfterDeadKey = isDown && last?.key === "Dead";
    if (isDown && !/^(Alt|Control|Meta|Shift)/.test(key)) last = event;
    if (isComposing || keyCode === 229 || key === "Dead" || key === "F11") return;
    const press = readKey(event);
    const isShortcut = press.control && !press.alt;
    if ((isShortcut && /^v$/i.test(press.key)) || (press.shift && press.key === "Insert")) {
      // The browser now brings what is to be pasted; the key follows it.
      if (isDown) pasting = event;
      return;
    }
    // Only the field gets what both of them type.
    if (isAfterDeadKey && press.text) return;
    event.preventDefault();
    if (isDown && isShortcut && /^(c|x|insert)$/i.test(press.key)) expectCopy();
    send(event);
  };
  field.onpaste = async (event) => {
    event.preventDefault();
    // Without a key it comes from the browser's menu bar at a Mac, else from the middle button, which pastes by itself.
    const key = pasting ?? (IS_MAC ? PASTE : null);
    pasting = null;
    const data = event.clipboardData;
    const files = [...(data?.files ?? [])];
    // A picture that no file holds comes under this name.
    const picture = files.find(({ name }) => name === "image.png");
    const text = data?.getData("text/plain");
    const png = picture && (await toBase64(picture));
    link.post("bringClipboard", { text, png, files: picture ? [] : await giveFiles(files, link) });
    if (key) press(key);
  };
  field.addEventListener("compositionupdate", ({ data }) => link.post("compose", data));
  field.addEventListener("compositionend", ({ data }) => finish(data));
  field.oninput = (event) => {
    const { data, inputType, isComposing } = event as InputEvent;
    if (inputType === "insertLineBreak" && last) press(last);
    if (isComposing || inputType !== "insertText" || !data) return;
    if (!DEAD_KEY_TEXT.test(data)) return finish(data);
    // Terminals take other text only while no key is held, not even Shift.
    for (const key of data) press(new KeyboardEvent("keydown", { key }));
    field.value = "";
  };

  // What is clicked may copy something.
  addEventListener("click", expectCopy);

  return {
    take(at) {
      if (at) field.style.translate = `${at.x}px ${at.y}px`;
      field.focus({ preventScroll: true });
    },
    noteCopied({ text, png }) {
      if (text !== undefined && onCopied) {
        onCopied(new Blob([text], { type: "text/plain" }));
        onCopied = null;
      } else if (text !== undefined) navigator.clipboard.writeText(text).catch(() => {});
      else if (png) {
        const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
        const picture = new Blob([bytes], { type: "image/png" });
        navigator.clipboard.write([new ClipboardItem({ "image/png": picture })]).catch(() => {});
      }
    },
  };

  /** Some browsers let a page copy only within the event of a key or click, before the client has answered. */
  function expectCopy(): void {
    const text = new Promise<Blob>((resolve, reject) => {
      onCopied = resolve;
      setTimeout(() => {
        if (onCopied === resolve) onCopied = null;
        reject();
      }, COPY_PATIENCE_MS);
    });
    navigator.clipboard.write([new ClipboardItem({ "text/plain": text })]).catch(() => {});
  }

  function finish(text: string): void {
    link.post("insertText", text);
    field.value = "";
  }

  function press(event: KeyboardEvent): void {
    send(event, "keyDown");
    send(event, "keyUp");
  }

  function send(
    event: KeyboardEvent,
    type: "keyDown" | "keyUp" = event.type === "keydown" ? "keyDown" : "keyUp",
  ): void {
    link.post("key", type, readKey(event), event.repeat);
  }
}

export async function toBase64(file: Blob): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let text = "";
  for (const byte of bytes) text += String.fromCharCode(byte);
  return btoa(text);
}
