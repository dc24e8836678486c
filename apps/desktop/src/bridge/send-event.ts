import type { PlatformWebContents } from "../platform/web-contents.ts";
import type { PageEvent } from "./contract/channel.ts";
import type { SenderCheck } from "./sender.ts";

/**
 * Sends an event to the web application in the page that asked for it. Returns false, and sends nothing, if the page is
 * gone or shows something else by now.
 */
export type SendEvent = <Payload>(
  page: PlatformWebContents,
  event: PageEvent<string, unknown[], Payload>,
  payload: Payload,
) => boolean;

export function createEventSender({ isWebApplication }: Pick<SenderCheck, "isWebApplication">): SendEvent {
  return function sendEvent(page, event, payload) {
    if (page.isDestroyed() || !isWebApplication({ sender: page, senderFrame: page.mainFrame })) return false;
    page.send(event.channel, payload);
    return true;
  };
}
