/*
 * Holds the debug choices of one run in three variables and tells both the menu and the page when
 * they change. A setter turns its untyped input into a valid value, stops if that equals the
 * current one, and otherwise stores it, refreshes the menu and usually sends an event. Storing has
 * to come before the refresh, because the menu is built from the getters. Stopping on equal values
 * also keeps the page and the menu from answering each other without end.
 */
import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import {
  DESKTOP_DEBUG_LOG_CATEGORIES,
  type DesktopDebugLogCategory,
  type DesktopDebugMenuItem,
} from "../bridge/contract/shell.ts";

export interface DebugOptionsDeps {
  refreshApplicationMenu(): void;
  sendMainWindowEvent: SendMainWindowEvent;
}

export type DebugOptions = ReturnType<typeof createDebugOptions>;

/** This run's debug choices, set by the page or in the application menu. Setters return whether anything changed. */
export function createDebugOptions({ refreshApplicationMenu, sendMainWindowEvent }: DebugOptionsDeps) {
  // Null until something sets them in this run, so that the page can apply its own stored choice.
  let logCategories: DesktopDebugLogCategory[] | null = null;
  let transcriptProvenance: boolean | null = null;
  let menuItems: readonly DesktopDebugMenuItem[] = [];

  return {
    getDesktopDebugLogCategories: () => logCategories,
    getTranscriptProvenanceDebugEnabled: () => transcriptProvenance,
    getRendererDebugMenuItems: () => menuItems,
    applyDesktopDebugLogCategories,
    applyTranscriptProvenanceDebugEnabled,
    setRendererDebugMenuItems,
    applyRendererDebugMenuItemToggle,
  };

  function applyDesktopDebugLogCategories(value: unknown): boolean {
    // Anything that isn't a list counts as an empty one and so switches all categories off.
    const asked: unknown[] = Array.isArray(value) ? value : [];
    // Filtering the known list drops unknown names and duplicates and fixes the order, so the
    // joined texts below can be compared.
    const next = DESKTOP_DEBUG_LOG_CATEGORIES.filter((category) => asked.includes(category));
    // While nothing is set, the left side is undefined and even an empty choice, which joins to an
    // empty text, counts as a change.
    if (logCategories?.join() === next.join()) return false;
    logCategories = next;
    refreshApplicationMenu();
    // Sends a copy, so the stored list isn't shared with the receiver.
    sendMainWindowEvent("desktop-shell:debug-log-categories-changed", { categories: [...next] });
    return true;
  }

  function applyTranscriptProvenanceDebugEnabled(value: unknown): boolean {
    const enabled = value === true;
    // Null differs from false, so the first choice is announced even when it is off.
    if (transcriptProvenance === enabled) return false;
    transcriptProvenance = enabled;
    refreshApplicationMenu();
    sendMainWindowEvent("desktop-shell:transcript-provenance-debug-changed", { enabled });
    return true;
  }

  function setRendererDebugMenuItems(value: unknown): boolean {
    const next: readonly DesktopDebugMenuItem[] = Array.isArray(value) ? value : [];
    // Compared by position, so the same items in another order are a change and rebuild the menu.
    // No event is sent, since the list comes from the page.
    if (next.length === menuItems.length && next.every((item, index) => isSameItem(item, menuItems[index])))
      return false;
    menuItems = next;
    refreshApplicationMenu();
    return true;
  }

  function applyRendererDebugMenuItemToggle(id: string, value: unknown): boolean {
    const checked = value === true;
    const item = menuItems.find((candidate) => candidate.id === id);
    // An id that the page no longer lists is ignored, as is a state that the item already has.
    if (!item || item.checked === checked) return false;
    // Makes a new list and a new item, leaving the page's own objects alone. If the page then
    // reports the same list with this item checked, nothing differs and the menu isn't rebuilt.
    menuItems = menuItems.map((candidate) => (candidate === item ? { ...item, checked } : candidate));
    refreshApplicationMenu();
    sendMainWindowEvent("desktop-shell:debug-menu-item-toggled", { id, checked });
    return true;
  }
}

function isSameItem(a: DesktopDebugMenuItem, b: DesktopDebugMenuItem | undefined): boolean {
  // A field missing here could change without the menu being rebuilt.
  const keys = ["id", "label", "type", "checked", "enabled", "group"] as const;
  return b !== undefined && keys.every((key) => a[key] === b[key]);
}
