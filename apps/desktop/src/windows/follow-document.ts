import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PageProgress } from "./page-progress.ts";
import { ERR_ABORTED } from "./window-queries.ts";

/**
 * Tracks what the main window's page shows and where it navigates. Call it after registering the listener that can
 * refuse redirects.
 */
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
    // Ignores a load that fails after its document was presented: the document stays on screen.
    if (isMainFrame && code !== ERR_ABORTED && (progress.nextUrl !== null || !progress.isPresented)) settle(true);
  });
}
