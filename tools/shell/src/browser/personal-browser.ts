import type { PersonalBrowser } from "./browser.ts";
import type { BrowserHost } from "./browser-host.ts";
import type { WebContents } from "./contents/web-contents.ts";
import type { createSession, Session } from "./session/session.ts";
import { createDesk, type Desk } from "./window/desk.ts";
import { Window } from "./window/window.ts";

interface PersonalBrowserDeps extends Pick<BrowserHost, "displayAt" | "onForeignLink"> {
  createSession(): ReturnType<typeof createSession>;
  createPage(desk: Desk, session: Session, size: { width: number; height: number }): WebContents;
  /** Called when one of these windows takes the focus from the client's. */
  onFocus(): void;
  /** Focuses the client's window that was used last. */
  focusClient(): void;
}

const SIZE = { width: 900, height: 680 };
const WEB_ADDRESS = /^(https?|about|blob|data):/;

/** A browser of the person's own, a window for each page. It shares nothing with the client but the clipboard. */
export function createPersonalBrowser(deps: PersonalBrowserDeps): PersonalBrowser & { blur(): void } {
  let session: Session | null = null;
  /** Windows that lie behind the client's, since the person went back to the client. */
  const aside = new WeakSet<Window>();
  const desk = createDesk(
    {
      displayAt: deps.displayAt,
      emitApp: (event) => {
        if (event !== "browser-window-focus") return;
        aside.delete(desk.focused()!);
        deps.onFocus();
      },
      isAside: (window) => aside.has(window),
      onFocusLost: deps.focusClient,
    },
    (_preferences, size) => {
      session ??= deps.createSession();
      return deps.createPage(desk, session, size);
    },
  );
  return {
    open,
    windows: desk.windows,
    focusedPage: desk.focusedContents,
    leave: deps.focusClient,
    blur: () => {
      for (const window of desk.windows()) aside.add(window);
      const focused = desk.focused();
      if (focused) desk.blur(focused);
    },
  };

  /** Uses a window that shows the page already, so that a link clicked again and again opens only one. */
  function open(url: string): void {
    const { href } = new URL(url);
    const shown = desk.windows().find(({ webContents }) => webContents.getURL() === href);
    shown?.show();
    if (shown) shown.webContents.loadURL(href).catch(() => {});
    else openWindow(href);
  }

  function openWindow(url: string): void {
    const window = new Window(desk, { ...SIZE, title: url });
    const { webContents } = window;
    webContents.setWindowOpenHandler((link) => {
      follow(link.url);
      return { action: "deny" };
    });
    webContents.on("will-navigate", (details) => {
      if (WEB_ADDRESS.test(details.url)) return;
      details.preventDefault();
      deps.onForeignLink(details.url);
    });
    // Leaves the page without its "beforeunload" question, which nobody could answer.
    webContents.on("will-prevent-unload", (event) => event.preventDefault());
    // Ignores a failure: the page itself says what went wrong.
    webContents.loadURL(url).catch(() => {});
  }

  function follow(url: string): void {
    if (WEB_ADDRESS.test(url)) openWindow(url);
    else deps.onForeignLink(url);
  }
}
