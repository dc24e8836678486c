import type { CancellableNavigation, PlatformWebContents } from "../platform/web-contents.ts";
import type { PlatformWindow } from "../platform/windows.ts";
import type { ExternalOpener } from "../security/external-opener.ts";
import { originOf } from "./guard-ide-session.ts";

/** The least time between two pages that the IDE opens in the person's browser. */
const OPENING_PAUSE_MS = 1_000;

export interface IdeLinks extends Pick<ExternalOpener, "openValidatedExternalUrl"> {
  log(event: string, details: object): void;
  /** The gateway's origin. */
  origin: string;
  window: PlatformWindow;
}

/** Opens links that lead away from the gateway in the person's browser instead. */
export function keepIdeOnGateway(
  page: PlatformWebContents,
  { log, openValidatedExternalUrl, origin, window }: IdeLinks,
): void {
  let openedAt = 0;
  page.setWindowOpenHandler(({ url }) => {
    openOutside(url, "window-open");
    return { action: "deny" };
  });
  page.on("will-navigate", stay);
  page.on("will-redirect", stay);

  function stay(details: CancellableNavigation): void {
    // Frames within the page may load other sites.
    if (!details.isMainFrame || originOf(details.url) === origin) return;
    details.preventDefault();
    openOutside(details.url, "navigation");
  }

  function openOutside(url: string, event: "navigation" | "window-open"): void {
    try {
      // Keeps a page from flooding the browser with tabs: the first tab takes the focus, which blocks the rest.
      if (!window.isFocused() || Date.now() < openedAt + OPENING_PAUSE_MS) throw new Error("Nobody asked for it.");
      openValidatedExternalUrl(url, `embedded-ide-${event}`);
      openedAt = Date.now();
    } catch {
      log(event, { status: "blocked" });
    }
  }
}
