import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PageProgress } from "./page-progress.ts";
import { ERR_ABORTED } from "./window-queries.ts";

/** Keeps up to date what the main window's page shows and where it goes. Wants to hear of redirects after their judge. */
export function followDocument(page: PlatformWebContents, progress: PageProgress): void {
  const settle = (showsErrorPage: boolean) =>
    Object.assign(progress, { nextUrl: null, isPresented: false, showsErrorPage });

  page.on("did-start-navigation", ({ url, isMainFrame, isSameDocument }) => {
    if (isMainFrame && !isSameDocument) progress.nextUrl = url;
  });
  page.on("will-redirect", ({ url, isMainFrame, defaultPrevented }) => {
    if (isMainFrame && !defaultPrevented) progress.nextUrl = url;
  });
  page.on("did-navigate", () => settle(false));
  page.on("did-fail-load", (_event, code, _text, _url, isMainFrame) => {
    // What breaks off after the document is there leaves it on screen.
    if (isMainFrame && code !== ERR_ABORTED && (progress.nextUrl !== null || !progress.isPresented)) settle(true);
  });
}
