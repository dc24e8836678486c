import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { MainWindowState } from "./main-window-state.ts";
import { ERR_ABORTED } from "./window-queries.ts";

/** Keeps up to date what the main window's page shows and where it goes. Wants to hear of redirects after their judge. */
export function followDocument(page: PlatformWebContents, state: MainWindowState): void {
  const settle = (showsErrorPage: boolean) => Object.assign(state, { nextUrl: null, showsErrorPage });

  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) state.nextUrl = url;
  });
  page.on("will-redirect", ({ url, isMainFrame, defaultPrevented }) => {
    if (isMainFrame && !defaultPrevented) state.nextUrl = url;
  });
  page.on("did-navigate", () => settle(false));
  page.on("did-fail-load", (_event, code, _text, _url, isMainFrame) => {
    if (isMainFrame && code !== ERR_ABORTED) settle(true);
  });
}
