import type { PlatformWebContents } from "../platform/web-contents.ts";
import { describeBlockedDesktopUrl } from "./desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";

/** Keeps one of the client's own pages on its file: whatever took its place would have its bridge. */
export function guardLocalPage(page: PlatformWebContents): void {
  page.on("will-navigate", (navigation) => {
    navigation.preventDefault();
    warnBlocked("blocked local page navigation", navigation.url);
  });
  page.setWindowOpenHandler(({ url }) => {
    warnBlocked("blocked local page window open", url);
    return { action: "deny" };
  });
  // Back would show what the page said before.
  page.on("did-navigate", () => page.navigationHistory.clear());
}

function warnBlocked(event: string, url: string): void {
  console.warn(LOG_TAG, event, { targetUrl: describeBlockedDesktopUrl(url) });
}
