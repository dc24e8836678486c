import type { IncomingMessage } from "node:http";

/**
 * Whether a loopback listener is visited by a person's browser tab, or by a program. Any website can reach it, too, with
 * images, scripts and frames, and must not end what waits there. Frames are "navigate" requests as well: only their
 * destination tells them apart.
 */
export function isPageVisit({ headers }: Pick<IncomingMessage, "headers">): boolean {
  const destination = headers["sec-fetch-dest"];
  return destination === undefined || destination === "document";
}
