/** What the page would put on the clipboard now; null for nothing. Runs in the page's isolated world. */
export function copySelection(_store: object, cut: boolean): string | null {
  const field = document.activeElement;
  const isField = field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement;
  const selected = isField
    ? field.value.slice(field.selectionStart ?? 0, field.selectionEnd ?? 0)
    : String(getSelection() ?? "");
  const clipboardData = new DataTransfer();
  const event = new ClipboardEvent(cut ? "cut" : "copy", { bubbles: true, cancelable: true, clipboardData });
  (field ?? document).dispatchEvent(event);
  if (event.defaultPrevented) return clipboardData.getData("text/plain") || null;
  if (cut) document.execCommand("delete");
  return selected || null;
}

/** Offers the content to the page, which may take it itself; else text goes where the caret is. */
export function pasteContent(_store: object, { text, png }: { text?: string; png?: string }): void {
  const clipboardData = new DataTransfer();
  if (text !== undefined) clipboardData.setData("text/plain", text);
  if (png !== undefined) {
    const bytes = Uint8Array.from(atob(png), (character) => character.charCodeAt(0));
    clipboardData.items.add(new File([bytes], "image.png", { type: "image/png" }));
  }
  const event = new ClipboardEvent("paste", { bubbles: true, cancelable: true, clipboardData });
  const untouched = (document.activeElement ?? document).dispatchEvent(event);
  if (untouched && text) document.execCommand("insertText", false, text);
}

export function editText(_store: object, command: "delete" | "redo" | "selectAll" | "undo"): void {
  document.execCommand(command);
}

/** Puts text in the place of the word at the caret, or of what is selected. */
export function replaceWord(_store: object, text: string): void {
  const selection = getSelection();
  if (selection?.isCollapsed) {
    selection.modify("move", "backward", "word");
    selection.modify("extend", "forward", "word");
  }
  document.execCommand("insertText", false, text);
}

/** The picture at a point as PNG in Base64, or where it is shown when the page may not read it. */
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
