import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { PageEvent } from "./contract/channel.ts";

/** Sends an event to one page, which may have gone meanwhile. Answers whether it was still there. */
export function sendEvent<Payload>(
  page: PlatformWebContents,
  event: PageEvent<string, unknown[], Payload>,
  payload: Payload,
): boolean {
  if (page.isDestroyed()) return false;
  page.send(event.channel, payload);
  return true;
}
