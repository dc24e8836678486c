import type { BrowserHost } from "../browser-host.ts";
import type { WebContents } from "../contents/web-contents.ts";
import { createEvent } from "../create-event.ts";
import type { MakeContents, Window, WindowDesk } from "./window.ts";

/** All windows of the client, and which of them has the focus. */
export interface Desk extends WindowDesk {
  windows(): Window[];
  /** The window that shows this page, as its own or in a view. */
  windowOf(contents: unknown): Window | null;
  /** The page in the focused window that gets keyboard input. */
  focusedContents(): WebContents | null;
  focusContents(contents: WebContents): void;
  /** Focuses the visible window that was used last. Returns false if there is none. */
  focusLastUsed(): boolean;
}

interface DeskHost extends Pick<BrowserHost, "displayAt" | "emitApp"> {
  /** Whether the window is passed over when the focused one closes and another gets the focus. */
  isAside?(window: Window): boolean;
  /** Called when the focused window has closed, and no other gets the focus. */
  onFocusLost?(): void;
}

export function createDesk(host: DeskHost, makeContents: MakeContents): Desk {
  const windows = new Set<Window>();
  /**
   * Windows by their last use, the latest at the end. One that opened without the focus is missing until the person
   * turns to it.
   */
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

  /** Leaves out a window that is just emitting "closed". */
  function listWindows(): Window[] {
    return [...windows].filter((window) => !window.isDestroyed());
  }

  function focusLastUsed(): boolean {
    const isInSight = (window: Window) => !window.isDestroyed() && window.isVisible() && !window.isMinimized();
    const seen = [...used].filter((window) => isInSight(window) && !host.isAside?.(window));
    // A window can't get the focus while a modal one over it waits for an answer, even if the client showed it last.
    const modals = seen.map((window) => window.abilities()).filter(({ modal }) => modal);
    const next = seen.findLast(({ id }) => !modals.some(({ parent }) => parent === id));
    next?.focus();
    return !!next;
  }

  function refreshFocus(): void {
    // `focused` can be a destroyed window: while it emits "closed", its child windows close, and that calls this.
    const next = focused && !focused.isDestroyed() ? focused.keyContents() : null;
    if (next === keyboard) return;
    if (!keyboard?.isDestroyed()) keyboard?.present({ focused: false });
    next?.present({ focused: true });
    keyboard = next;
  }
}
