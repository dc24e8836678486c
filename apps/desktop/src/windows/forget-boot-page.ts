import type { PlatformWebContents } from "../platform/web-contents.ts";

/** Back, by mouse button or script, must not lead to the boot page: nothing would take it away again. */
export function forgetBootPage(page: PlatformWebContents, isBootPageUrl: (url: string) => boolean): void {
  let isBehind = false;
  page.on("did-navigate", (_event, url) => {
    if (isBehind) page.navigationHistory.clear();
    isBehind = isBootPageUrl(url);
  });
}
