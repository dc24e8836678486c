import { giveFiles } from "./give-files.ts";
import type { Link } from "./link.ts";

export interface Keyboard {
  /** Takes the keys, with composed characters listed at this place. */
  take(at?: { x: number; y: number }): void;
  /** The client has put this on its clipboard. */
  noteCopied(content: { text?: string; png?: string }): void;
}

const COPY_PATIENCE_MS = 2_000;
const IS_MAC = /^Mac/.test(navigator.platform);

/** A field that nobody sees takes the keys, as only a field gets composed characters and what is pasted. */
export function createKeyboard(field: HTMLTextAreaElement, link: Link): Keyboard {
  let pasting: KeyboardEvent | null = null;
  let onCopied: ((text: Blob) => void) | null = null;

  field.onkeydown = field.onkeyup = (event) => {
    const { altKey, code, key, keyCode } = event;
    if (event.isComposing || keyCode === 229 || key === "Dead") return;
    const isDown = event.type === "keydown";
    const isShortcut = hasControl(event) && !altKey;
    if ((isShortcut && code === "KeyV") || (event.shiftKey && key === "Insert")) {
      // The browser now brings what is to be pasted; the key follows it.
      if (isDown) pasting = event;
      return;
    }
    event.preventDefault();
    if (isDown && isShortcut && (code === "KeyC" || code === "KeyX")) expectCopy();
    send(event);
  };
  field.onpaste = async (event) => {
    event.preventDefault();
    const key = pasting;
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
    if (!isComposing && inputType === "insertText" && data) finish(data);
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
    const { altKey: alt, code, ctrlKey, keyCode, metaKey, repeat, shiftKey: shift } = event;
    const isCommand = IS_MAC && event.key === "Meta";
    const key = isCommand ? "Control" : event.key;
    // With these keys held, some keyboards still type.
    const types = event.getModifierState("AltGraph") || !(ctrlKey || metaKey || (alt && !IS_MAC));
    const text = !types ? undefined : key === "Enter" ? "\r" : [...key].length === 1 ? key : undefined;
    const held = text ? { alt: false, control: false } : { alt, control: hasControl(event) };
    link.post(
      "key",
      type,
      { ...held, meta: metaKey && !IS_MAC, shift, key, code, keyCode: isCommand ? 17 : keyCode, text },
      repeat,
    );
  }
}

/** The Command key of a Mac does what Control does where the client runs. */
function hasControl({ ctrlKey, metaKey }: KeyboardEvent): boolean {
  return ctrlKey || (IS_MAC && metaKey);
}

async function toBase64(file: File): Promise<string> {
  const bytes = new Uint8Array(await file.arrayBuffer());
  let text = "";
  for (const byte of bytes) text += String.fromCharCode(byte);
  return btoa(text);
}
