import { giveFiles } from "./give-files.ts";
import type { Link } from "./link.ts";
import { IS_MAC, readKey } from "./read-key.ts";

export interface Keyboard {
  /** Takes the keyboard focus. An input method then opens its list of characters at the place `at`. */
  take(at?: { x: number; y: number }): void;
  /** The client has put this on its clipboard. */
  noteCopied(content: { text?: string; png?: string }): void;
}

const COPY_PATIENCE_MS = 2_000;
const PASTE = new KeyboardEvent("keydown", { key: "Insert", code: "Insert", keyCode: 45, shiftKey: true });
/** What a dead key and the next key type: one letter or, if they don't combine, two characters. Emoji don't match. */
const DEAD_KEY_TEXT = /^[^\ud800-\udfff]{1,2}$/;

/** Reads the keyboard through an invisible field, as only fields get composed characters and pasted content. */
export function createKeyboard(field: HTMLTextAreaElement, link: Link): Keyboard {
  let pasting: KeyboardEvent | null = null;
  /** The last key that was pressed, except for modifiers. */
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
      // The browser's paste event comes next. Its handler sends the client the content, then this key.
      if (isDown) pasting = event;
      return;
    }
    // Leaves the key after a dead key to the field, whose input event has what both type together.
    if (isAfterDeadKey && press.text) return;
    event.preventDefault();
    if (isDown && isShortcut && /^(c|x|insert)$/i.test(press.key)) expectCopy();
    send(event);
  };
  field.onpaste = async (event) => {
    event.preventDefault();
    // On a Mac, a paste without a key comes from the browser's menu bar. Elsewhere, it comes from the middle mouse
    // button, which the client's page handles itself.
    const key = pasting ?? (IS_MAC ? PASTE : null);
    pasting = null;
    const data = event.clipboardData;
    const files = [...(data?.files ?? [])];
    // Browsers give this name to a copied picture that is no file.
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
    // Sent as keys: terminals take inserted text only while no key is held, not even Shift.
    for (const key of data) press(new KeyboardEvent("keydown", { key }));
    field.value = "";
  };

  // A click may make the client copy something.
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

  /** Copies a promise of the text: some browsers allow copying only on a key or click, before the client answers. */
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
