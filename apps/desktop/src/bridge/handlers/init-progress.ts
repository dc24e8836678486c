/*
 * Sends a page the progress of an init job for as long as it follows that job. Subscribing
 * registers a follower, opens the subscription at the service, and then passes updates and errors
 * on as events that carry the page's subscription id. Both handlers share the map of followers,
 * and a follower removes itself from it when it ends. That happens when the page unsubscribes,
 * subscribes again under the same id, navigates or closes, and when an event can't be sent or the
 * service fails to subscribe.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { text } from "../checks.ts";
import type { InitProgressSubscription } from "../components/control-plane-client.ts";
import {
  type DesktopInitProgressEvent,
  type DesktopInitProgressSubscriptionRequest,
  initProgressChannels,
} from "../contract/init.ts";
import { normalizeDesktopInitRequest } from "./init.ts";

export function serveInitProgress({ components, sendEvent, serve }: BridgeContext): void {
  const followers = new Map<string, Follower>();
  // Pages choose their own ids, so two pages may both use "1". With the page's id in front, pages
  // 3 and 4 get "3:1" and "4:1".
  const keyOf = (page: PlatformWebContents, subscriptionId: string) => `${page.id}:${subscriptionId}`;

  serve(initProgressChannels, {
    subscribe: async (value, { sender }) => {
      const { subscriptionId, ...job } = normalizeDesktopInitProgressSubscriptionRequest(value);
      const key = keyOf(sender, subscriptionId);
      // Must come before the new follower is stored: ending the old one deletes this key, and
      // would otherwise delete its successor.
      followers.get(key)?.end();
      const follower = createFollower(sender, () => followers.delete(key));
      // Stored before the service is asked, so that an unsubscribe during the wait finds the
      // follower.
      followers.set(key, follower);

      const tell = (event: DesktopInitProgressEvent) => {
        // Late events of an ended follower are dropped. If `sendEvent` reports that the page
        // didn't get the event, following ends, and the service's subscription is closed with it.
        if (follower.isFollowing() && !sendEvent(sender, initProgressChannels.changed, event)) follower.end();
      };
      try {
        const subscription = await components.controlPlaneClient.subscribeDesktopInitJobProgress({
          ...job,
          onUpdate: (progress) => tell({ subscriptionId, progress }),
          onError: (error) => tell({ subscriptionId, error: errorMessage(error) }),
        });
        // Closes the subscription at once if the follower ended during the wait.
        follower.hold(subscription);
        const progress = subscription.getCurrentValue();
        // Undefined means that there is nothing to report yet. Null is sent like any other value.
        if (progress !== undefined) tell({ subscriptionId, progress });
        return { ok: true, subscriptionId };
      } catch (error) {
        // Takes the listeners off the page and the key out of the map, which would otherwise stay
        // until the page navigates or closes.
        follower.end();
        throw error;
      }
    },
    unsubscribe: (value, { sender }) => {
      const { subscriptionId } = normalizeDesktopInitProgressUnsubscribeRequest(value);
      // The sender is part of the key, so a page can end only its own subscriptions. An unknown id
      // is no error: the follower may have ended already.
      followers.get(keyOf(sender, subscriptionId))?.end();
      return { ok: true };
    },
  });
}

type Follower = ReturnType<typeof createFollower>;

/**
 * Follows one job for a document, and ends with that document: the next one numbers its subscriptions from 1 again, and
 * would mistake late events for its own. If the follower ends before the service has opened the subscription, `hold`
 * closes the subscription.
 */
function createFollower(page: PlatformWebContents, onEnd: () => void) {
  let following = true;
  // Stays null until the service has opened the subscription.
  let held: InitProgressSubscription | null = null;
  page.once("destroyed", end);
  page.once("did-navigate", end);
  return {
    end,
    isFollowing: () => following,
    hold(subscription: InitProgressSubscription) {
      if (following) held = subscription;
      else subscription.unsubscribe();
    },
  };

  function end(): void {
    // Several causes can end the same follower. Without this line, a second call would run `onEnd`
    // again and delete the key of a follower that has since taken its place.
    if (!following) return;
    following = false;
    // A page outlives its navigations, so the listener for the event that didn't fire has to be
    // removed by hand.
    page.removeListener("destroyed", end);
    page.removeListener("did-navigate", end);
    onEnd();
    held?.unsubscribe();
  }
}

export function normalizeDesktopInitProgressSubscriptionRequest(
  value: unknown,
): DesktopInitProgressSubscriptionRequest {
  const request = normalizeDesktopInitRequest(value);
  return {
    subscriptionId: text(request.subscriptionId, "Desktop init progress subscription id is required."),
    jobId: text(request.jobId, "Desktop init progress subscription requires a job id."),
    projectFingerprint: text(
      request.projectFingerprint,
      "Desktop init progress subscription requires a project fingerprint.",
    ),
    projectId: text(request.projectId, "Desktop init progress subscription requires a project id."),
  };
}

/**
 * Also accepts a request with more fields, but returns the id alone.
 */
export function normalizeDesktopInitProgressUnsubscribeRequest(value: unknown): { subscriptionId: string } {
  const { subscriptionId } = normalizeDesktopInitRequest(value);
  return { subscriptionId: text(subscriptionId, "Desktop init progress subscription id is required.") };
}
