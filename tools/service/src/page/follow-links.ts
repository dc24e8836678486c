import type { DebugLog } from "./debug-log.ts";
import { focusOnArrival } from "./show-place.ts";

/** Has `navigate` follow the links within the workbench, so that the page isn't loaded again. */
export function followLinks(navigate: (url: URL) => void, log: DebugLog): void {
  document.addEventListener("click", (event) => {
    const control = (event.target as Element).closest?.("a, button");
    if (control) log("user-actions", control.textContent);
    const link = control?.closest("a");
    if (!link || link.target || link.dataset.reload || event.ctrlKey || event.metaKey || event.shiftKey) return;
    const url = new URL(link.href);
    if (url.origin !== location.origin) return;
    event.preventDefault();
    focusOnArrival("h1");
    navigate(url);
  });
}
