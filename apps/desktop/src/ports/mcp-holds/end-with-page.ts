import type { NavigationStart, PlatformWebContents } from "../../platform/web-contents.ts";

/** Calls `end` when the page navigates, crashes or closes. Returns a function that stops listening. */
export function endWithPage(page: Pick<PlatformWebContents, "on" | "removeListener">, end: () => void): () => void {
  const navigate = ({ isMainFrame, isSameDocument }: NavigationStart) => {
    if (isMainFrame && !isSameDocument) end();
  };
  page.on("destroyed", end);
  page.on("render-process-gone", end);
  page.on("did-start-navigation", navigate);
  return () => {
    page.removeListener("destroyed", end);
    page.removeListener("render-process-gone", end);
    page.removeListener("did-start-navigation", navigate);
  };
}
