import type { PlatformWebContents } from "../platform/web-contents.ts";

/** Removes the boot page from the history, so that going back, by mouse button or script, doesn't lead to it. */
export function forgetBootPage(page: PlatformWebContents, isBootPageUrl: (url: string) => boolean): void {
  let isBehind = false;
  page.on("did-navigate", (_event, url) => {
    if (isBehind) page.navigationHistory.clear();
    isBehind = isBootPageUrl(url);
  });
}
