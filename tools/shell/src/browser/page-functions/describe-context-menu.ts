/*
 * Turns a mouse event into the parameters of a context menu: the link or media under the pointer,
 * the selection that readSelection returns, and the edits that the element and the selection
 * permit.
 */
import type { ContextMenuParams } from "../../../../../apps/desktop/src/platform/web-contents.ts";
import type { selectedText } from "./clipboard-actions.ts";

/** What a context menu at this point of the page is about. Runs in the page's isolated world. */
export function describeContextMenu(
  event: MouseEvent,
  readSelection: typeof selectedText,
): Omit<ContextMenuParams, "frame"> {
  // The innermost element, even inside an open shadow root, where event.target would name only the
  // host.
  const target = event.composedPath()[0];
  const element = target instanceof Element ? target : null;
  const media = element?.closest("img, video, audio, canvas") ?? null;
  const kind = media?.localName === "img" ? "image" : (media?.localName ?? "none");
  const isField = element instanceof HTMLInputElement || element instanceof HTMLTextAreaElement;
  const isEditable = isField
    ? !element.readOnly && !element.disabled
    : Boolean((element as HTMLElement)?.isContentEditable);
  const selectionText = readSelection(element);
  const hasSelection = selectionText !== "";
  const place = { x: event.clientX, y: event.clientY };
  // Adds the offset of each enclosing frame up to the top, or up to one whose parent is of another
  // origin, where frameElement is null. A point at 10, 20 in a frame at 100, 50 becomes 110, 70,
  // and at a device pixel ratio of 2 the result is 220, 140.
  for (let view: Window = window; view !== view.top && view.frameElement; view = view.parent) {
    const frame = view.frameElement.getBoundingClientRect();
    place.x += frame.x;
    place.y += frame.y;
  }
  return {
    x: Math.round(place.x * devicePixelRatio),
    y: Math.round(place.y * devicePixelRatio),
    linkURL: (element?.closest("a[href]") as HTMLAnchorElement | null)?.href ?? "",
    srcURL: (media as HTMLImageElement | null)?.currentSrc ?? "",
    mediaType: kind,
    hasImageContents: media instanceof HTMLImageElement && media.complete && media.naturalWidth > 0,
    selectionText,
    misspelledWord: "",
    dictionarySuggestions: [],
    isEditable,
    editFlags: {
      canUndo: isEditable,
      canRedo: isEditable,
      canCut: isEditable && hasSelection,
      canCopy: hasSelection,
      canPaste: isEditable,
      canSelectAll: true,
    },
    menuSourceType: event.button === 2 ? "mouse" : "keyboard",
  };
}
