import type { PlatformWebContents } from "../platform/web-contents.ts";
import { describeBlockedDesktopUrl } from "./desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

/** Keeps one of the client's own pages from navigating: another page in its place could use the same bridge. */
export function guardLocalPage(page: PlatformWebContents): void {
  page.on("will-navigate", (navigation) => {
    navigation.preventDefault();
    warnBlocked("blocked local page navigation", navigation.url);
  });
  page.setWindowOpenHandler(({ url }) => {
    warnBlocked("blocked local page window open", url);
    return { action: "deny" };
  });
  // Without this, Back would show the page as it was before, for example with an older status.
  page.on("did-navigate", () => page.navigationHistory.clear());
}

function warnBlocked(event: string, url: string): void {
  console.warn(LOG_TAG, event, { targetUrl: describeBlockedDesktopUrl(url) });
}
