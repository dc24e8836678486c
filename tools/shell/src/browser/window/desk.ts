import type { BrowserHost } from "../browser-host.ts";
import type { WebContents } from "../contents/web-contents.ts";
import { createEvent } from "../create-event.ts";
import type { MakeContents, Window, WindowDesk } from "./window.ts";

/** All windows of the client, and which of them has the focus. */
export interface Desk extends WindowDesk {
  windows(): Window[];
  /** The window that shows this page, as its own or in a view. */
  windowOf(contents: unknown): Window | null;
  /** The page that gets the keys, in the focused window. */
  focusedContents(): WebContents | null;
  focusContents(contents: WebContents): void;
  /** Goes back to the window that was used last, of those in sight; false without one. */
  focusLastUsed(): boolean;
}

interface DeskHost extends Pick<BrowserHost, "displayAt" | "emitApp"> {
  /** Whether it stays where it is when the focused window closes. */
  isAside?(window: Window): boolean;
  /** The focused window has closed, and no other follows. */
  onFocusLost?(): void;
}

export function createDesk(host: DeskHost, makeContents: MakeContents): Desk {
  const windows = new Set<Window>();
  /** The one used last at the end. One that came up by itself isn't there until the person turns to it. */
  const used = new Set<Window>();
  let focused: Window | null = null;
  let keyboard: WebContents | null = null;

  return {
    displayAt: host.displayAt,
    makeContents,
    windows: listWindows,
    focused: () => focused,
    windowOf: (contents) => listWindows().find((window) => window.holds(contents as WebContents)) ?? null,
    add: (window) => void windows.add(window),
    remove: (window) => {
      windows.delete(window);
      used.delete(window);
      if (focused === window) {
        focused = null;
        if (!focusLastUsed()) host.onFocusLost?.();
      }
      refreshFocus();
      if (windows.size === 0) host.emitApp("window-all-closed");
    },
    focus: (window) => {
      if (focused === window) return;
      const previous = focused;
      focused = window;
      used.delete(window);
      used.add(window);
      if (!previous?.isDestroyed()) previous?.noteFocus();
      window.noteFocus();
      window.announce(() => host.emitApp("browser-window-focus", createEvent(), window));
    },
    blur: (window) => {
      if (focused !== window) return;
      focused = null;
      window.noteFocus();
    },
    focusedContents: () => keyboard,
    focusContents: (contents) => {
      listWindows()
        .find((window) => window.holds(contents))
        ?.giveKeysTo(contents);
      refreshFocus();
    },
    focusLastUsed,
    refreshFocus,
  };

  /** A window that tells of its end is no longer among them. */
  function listWindows(): Window[] {
    return [...windows].filter((window) => !window.isDestroyed());
  }

  function focusLastUsed(): boolean {
    const isInSight = (window: Window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized();
    const seen = [...used].filter((window) => isInSight(window) && !host.isAside?.(window));
    // The client may have brought up a window below one that has to be answered first.
    const modals = seen.map((window) => window.abilities()).filter(({ modal }) => modal);
    const next = seen.findLast(({ id }) => !modals.some(({ parent }) => parent === id));
    next?.focus();
    return !!next;
  }

  function refreshFocus(): void {
    // It keeps the focus while it tells of its end, which closes its child windows.
    const next = focused && !focused.isDestroyed() ? focused.keyContents() : null;
    if (next === keyboard) return;
    if (!keyboard?.isDestroyed()) keyboard?.present({ focused: false });
    next?.present({ focused: true });
    keyboard = next;
  }
}
