/*
 * Builds the native menu for a click in a page and opens it. The handler that
 * `createDesktopContextMenu` returns first asks for a template, stops if it is empty, and then
 * works out which window and position to pass to `popup`. Editable fields get spelling and edit
 * items; elsewhere selected text, a link and an image each add a group. Link items act through
 * `actions`, while image and spelling items call the page directly.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformClipboard } from "../platform/images.ts";
import type { MenuItemTemplate, PlatformMenuClass } from "../platform/menus.ts";
import type { ContextMenuParams, PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindowClass } from "../platform/windows.ts";
import { isAllowedExternalOpen } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

export interface ContextMenuActions {
  copyTextToClipboard(text: string): void;
  openExternalUrl(url: string): void;
}

/** Gives every page the native menu for what lies under the pointer. */
export function createDesktopContextMenu({
  BrowserWindow,
  clipboard,
  Menu,
  openValidatedExternalUrl,
  platform = process.platform,
}: {
  BrowserWindow: Pick<PlatformWindowClass, "fromWebContents">;
  clipboard: Pick<PlatformClipboard, "writeText">;
  Menu: Pick<PlatformMenuClass, "buildFromTemplate">;
  openValidatedExternalUrl(url: string, source: string): void;
  platform?: NodeJS.Platform;
}): (page: PlatformWebContents, params: ContextMenuParams) => void {
  const actions: ContextMenuActions = {
    copyTextToClipboard(text) {
      // The menu item does not wait for the copy, so a failure has to be caught here; otherwise it
      // would become an unhandled rejection.
      clipboard.writeText(text).catch((error: unknown) => {
        console.warn(LOG_TAG, "copying from a context menu failed", { error: errorMessage(error) });
      });
    },
    openExternalUrl: (url) => openValidatedExternalUrl(url, "desktop-context-menu"),
  };

  return (page, params) => {
    const template = buildDesktopContextMenuTemplate(page, params, actions);
    if (template.length === 0) return;
    const window = BrowserWindow.fromWebContents(page);
    // `popup` takes a position within the window, but a click's position is relative to its page. For a page in a view
    // of its own, leave out the position: the menu then opens at the pointer.
    const fillsWindow = !window || window.webContents === page;
    const { frame, menuSourceType, x, y } = params;
    // Each spread leaves its keys out when the condition fails, rather than passing null or
    // undefined. A touch at 120, 340 in a page that fills its window gives `window`, `x`, `y` and
    // `sourceType` on Linux, and the same without `sourceType` on macOS.
    Menu.buildFromTemplate(template).popup({
      ...(window && { window }),
      ...(frame && { frame }),
      ...(fillsWindow && hasPosition(params) && { x, y }),
      ...(platform !== "darwin" && menuSourceType && { sourceType: menuSourceType }),
    });
  };
}

/** Empty when there is nothing to act on. Chromium may leave out parameters. */
export function buildDesktopContextMenuTemplate(
  page: PlatformWebContents,
  params: Partial<ContextMenuParams>,
  actions: ContextMenuActions,
): MenuItemTemplate[] {
  // An editable field returns early, so a link or image in it adds no items.
  if (params.isEditable) return [...buildSpellingItems(page, params), ...buildEditItems(params)];

  const { editFlags, linkURL, mediaType, selectionText } = params;
  const groups: MenuItemTemplate[][] = [];
  // Comparing with `true` disables the item when the flags are missing, not only when copying is
  // refused.
  if (isNonEmptyText(selectionText)) groups.push([{ role: "copy", enabled: editFlags?.canCopy === true }]);
  if (isNonEmptyText(linkURL)) {
    const link: MenuItemTemplate[] = [
      { label: "Copy Link Address", click: () => actions.copyTextToClipboard(linkURL) },
    ];
    // Any link can be copied, but only an address that passes this check can be opened: a `file:`
    // link gets the copy item alone.
    if (isAllowedExternalOpen(linkURL)) {
      link.push({ label: "Open Link in Browser", click: () => actions.openExternalUrl(linkURL) });
    }
    groups.push(link);
  }
  if (mediaType === "image" && hasPosition(params)) {
    const { x, y } = params;
    groups.push([{ label: "Copy Image", click: () => page.copyImageAt(x, y) }]);
  }
  // Puts a separator before each group but the first, so none stands at either end. Groups of one,
  // two and one items become six entries.
  return groups.flatMap((group, index) => (index === 0 ? group : [SEPARATOR, ...group]));
}

const SEPARATOR: MenuItemTemplate = { type: "separator" };

function buildSpellingItems(
  page: PlatformWebContents,
  { dictionarySuggestions, misspelledWord }: Partial<ContextMenuParams>,
): MenuItemTemplate[] {
  // Without a misspelled word there is no leading separator either, and the menu starts with undo.
  if (!isNonEmptyText(misspelledWord)) return [];
  // A value that is not an array counts as no suggestions, and unusable entries are dropped:
  // "the", "", 7 and "ten" give two items.
  const suggestions = (Array.isArray(dictionarySuggestions) ? dictionarySuggestions : [])
    .filter(isNonEmptyText)
    .map((word) => ({ label: word, click: () => page.replaceMisspelling(word) }));
  // The closing separator relies on the caller to append the edit items after it.
  return [
    ...suggestions,
    ...(suggestions.length ? [SEPARATOR] : []),
    {
      label: "Add to Dictionary",
      click: () => page.session.addWordToSpellCheckerDictionary(misspelledWord),
    },
    SEPARATOR,
  ];
}

function buildEditItems({ editFlags }: Partial<ContextMenuParams>): MenuItemTemplate[] {
  return [
    { role: "undo", enabled: editFlags?.canUndo === true },
    { role: "redo", enabled: editFlags?.canRedo === true },
    SEPARATOR,
    { role: "cut", enabled: editFlags?.canCut === true },
    { role: "copy", enabled: editFlags?.canCopy === true },
    { role: "paste", enabled: editFlags?.canPaste === true },
    { role: "selectAll", enabled: editFlags?.canSelectAll === true },
  ];
}

function isNonEmptyText(value: unknown): value is string {
  return typeof value === "string" && value !== "";
}

function hasPosition(params: Partial<ContextMenuParams>): params is { x: number; y: number } {
  // Checks the type rather than truthiness, because 0 is a valid coordinate at the edge of the
  // page.
  return typeof params.x === "number" && typeof params.y === "number";
}
