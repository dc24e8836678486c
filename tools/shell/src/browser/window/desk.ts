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
}

interface DeskHost extends Pick<BrowserHost, "displayAt" | "emitApp"> {
  /** Whether it stays where it is when the focused window closes. */
  isAside?(window: Window): boolean;
  /** The focused window has closed, and no other follows. */
  onFocusLost?(): void;
}

export function createDesk(host: DeskHost, makeContents: MakeContents): Desk {
  const windows = new Set<Window>();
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
      if (focused === window) {
        focused = null;
        const next = listWindows().findLast(
          (other) => other.isVisible() && !other.isMinimized() && !host.isAside?.(other),
        );
        if (next) next.focus();
        else host.onFocusLost?.();
      }
      refreshFocus();
      if (windows.size === 0) host.emitApp("window-all-closed");
    },
    focus: (window) => {
      if (focused === window) return;
      const previous = focused;
      focused = window;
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
    refreshFocus,
  };

  /** A window that tells of its end is no longer among them. */
  function listWindows(): Window[] {
    return [...windows].filter((window) => !window.isDestroyed());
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
