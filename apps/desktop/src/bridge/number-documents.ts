import type { PlatformWebContents } from "../platform/web-contents.ts";

/** Gives the number of a page's present document, which no other document gets. */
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
