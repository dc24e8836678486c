/** The text selected in this field or, if the element is no field, in the page. */
export function selectedText(element: Element | null): string {
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  if (isField) return element.value.slice(element.selectionStart ?? 0, element.selectionEnd ?? 0);
  return String(getSelection() ?? "");
}

/** Offers the content to the page's own paste handler. If that doesn't take it, inserts the text at the caret. */
export function pasteContent({ text, png, files }: { text?: string; png?: string; files: Iterable<File> }): void {
  const clipboardData = new DataTransfer();
  for (const file of files) clipboardData.items.add(file);
  if (text !== undefined) clipboardData.setData("text/plain", text);
  if (png !== undefined) {
    const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
    clipboardData.items.add(new File([bytes], "image.png", { type: "image/png" }));
  }
  const event = new ClipboardEvent("paste", { bubbles: true, cancelable: true, clipboardData });
  const untouched = (document.activeElement ?? document).dispatchEvent(event);
  if (!untouched || !text) return;
  const field = document.activeElement;
  const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  const html = text.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  // Chromium's own paste also ends with this. Without it, the caret would stay before a final line break.
  const end = text.endsWith("\n") ? `<br class="Apple-interchange-newline">` : "";
  const insert = (command: string, value: string) => {
    try {
      return document.execCommand(command, false, value);
    } catch {
      // The site forbids HTML from scripts, by Trusted Types.
      return false;
    }
  };
  const hold = (event: Event) => event.stopImmediatePropagation();
  // Hides the event of each line: the page would treat it as typing, and terminals as another paste.
  addEventListener("input", hold, true);
  // "insertText" adds each line more slowly than the one before, and is undone together with what was typed before it.
  const isInserted = (isField && insert("insertHTML", html + end)) || insert("insertText", text);
  removeEventListener("input", hold, true);
  if (!isInserted) return;
  field?.dispatchEvent(new InputEvent("input", { bubbles: true, data: text, inputType: "insertFromPaste" }));
}

/** Runs an editing command. Its "copy" or "cut" event also updates the shared clipboard. */
export function editText(_store: object, command: "copy" | "cut" | "delete" | "redo" | "selectAll" | "undo"): void {
  document.execCommand(command);
}

/** Replaces the selection or, if nothing is selected, the word at the caret. */
export function replaceWord(_store: object, text: string): void {
  const selection = getSelection();
  if (selection?.isCollapsed) {
    selection.modify("move", "backward", "word");
    selection.modify("extend", "forward", "word");
  }
  document.execCommand("insertText", false, text);
}

/** The picture at a point as PNG in Base64 or, if the page may not read its pixels, the area that shows it. */
export function pictureAt(_store: object, x: number, y: number): { png: string } | { area: DOMRect } | null {
  const element = document.elementFromPoint(x, y);
  if (!(element instanceof HTMLImageElement || element instanceof HTMLCanvasElement)) return null;
  const canvas = document.createElement("canvas");
  canvas.width = element instanceof HTMLImageElement ? element.naturalWidth : element.width;
  canvas.height = element instanceof HTMLImageElement ? element.naturalHeight : element.height;
  try {
    canvas.getContext("2d")?.drawImage(element, 0, 0);
    return { png: canvas.toDataURL("image/png").split(",")[1] ?? "" };
  } catch {
    return { area: element.getBoundingClientRect().toJSON() };
  }
}
