import type { PlatformWebContents } from "../platform/web-contents.ts";

/**
 * Numbers the documents that pages show, so that a handler can tell whether a page has loaded another one since. No two
 * documents have the same number, even on different pages.
 */
export function numberDocuments(): (page: PlatformWebContents) => number {
  const numbers = new WeakMap<PlatformWebContents, number>();
  let latest = 0;
  return (page) => {
    const next = () => void numbers.set(page, ++latest);
    if (!numbers.has(page)) {
      next();
      page.on("did-navigate", next);
    }
    return numbers.get(page)!;
  };
}
