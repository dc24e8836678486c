import { readRecord } from "@orvane/forgebay-core/read-value";

/** How far the web application has started, as attributes of its root element report it. */
export interface PresentationObservation {
  bootstrapContractSupported: boolean;
  bootstrapStarted: boolean;
  presentationReady: boolean;
}

/** Runs in the page. */
export const OBSERVE_PRESENTATION = `(() => {
  const root = document.getElementById("root");
  return {
    bootstrapContractSupported: root?.getAttribute("data-desktop-bootstrap-contract") === "1",
    bootstrapStarted: root?.getAttribute("data-desktop-bootstrap-started") === "true",
    presentationReady: Boolean(root && (root.childElementCount > 0 || root.textContent.trim() !== "")),
  };
})()`;

export function parsePresentationObservation(value: unknown): PresentationObservation | null {
  const { bootstrapContractSupported, bootstrapStarted, presentationReady } = readRecord(value);
  if (
    typeof bootstrapContractSupported !== "boolean" ||
    typeof bootstrapStarted !== "boolean" ||
    typeof presentationReady !== "boolean"
  ) {
    return null;
  }
  return { bootstrapContractSupported, bootstrapStarted, presentationReady };
}

/** Whether a page has the origin from which the client would load the web application now. */
export function isAllowedMainWindowRendererUrl(value: unknown, startUrl: string): boolean {
  if (typeof value !== "string") return false;
  const url = URL.parse(value);
  return url !== null && ["http:", "https:"].includes(url.protocol) && url.origin === URL.parse(startUrl)?.origin;
}

/** A development server compiles the page on its first request and needs longer. */
export function resolveDefaultRendererPresentationDelayMs({
  isPackaged,
  startUrl,
}: {
  isPackaged: boolean;
  startUrl: string;
}): number {
  const url = URL.parse(startUrl);
  const isDevelopmentServer =
    !isPackaged && url?.port === "5173" && ["localhost", "127.0.0.1", "[::1]"].includes(url.hostname);
  return isDevelopmentServer ? 10_000 : 1_000;
}
