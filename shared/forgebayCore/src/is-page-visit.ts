import type { IncomingMessage } from "node:http";

/**
 * Whether a request to a loopback listener comes from a browser tab or a program. Any website can send requests there,
 * too, with images, scripts and frames. Such requests must not end a sign-in. Frames send "navigate" requests like
 * tabs: only the destination tells the two apart.
 */
export function isPageVisit({ headers }: Pick<IncomingMessage, "headers">): boolean {
  const destination = headers["sec-fetch-dest"];
  return destination === undefined || destination === "document";
}
