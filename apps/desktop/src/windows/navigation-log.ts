/*
 * Writes the console messages that trace a tracked navigation, from the overlay's appearance
 * through probes and waiting to its removal or cancellation. Each message pairs a fixed text with
 * an object of fields, and addresses go through describeBlockedDesktopUrl first. The methods only
 * read the navigation, so the caller must update it before the call for the message to show the
 * new values.
 */
import { describeBlockedDesktopUrl } from "../security/desktop-security.ts";
import { LOG_TAG } from "./log-tag.ts";
import {
  type NavigationDiagnostic,
  navigationDuration,
  type PresentationSource,
  type TrackedNavigation,
} from "./tracked-navigation.ts";

/** Log messages about the main window's navigations to a new document. */
export const navigationLog = {
  shown(navigation: TrackedNavigation): void {
    const { url } = identify(navigation);
    console.info(LOG_TAG, "main window navigation overlay shown", { url });
  },

  // `reachable` is true for that one status alone; `status` keeps the exact value. An empty
  // `error` adds no field.
  reachabilityChecked(navigation: TrackedNavigation, probeDurationMs: number, error: string): void {
    console.info(LOG_TAG, "main window navigation reachability checked", {
      ...identify(navigation),
      reachable: navigation.reachability === "reachable",
      status: navigation.reachability,
      ...progressOf(navigation),
      probeCount: navigation.probeCount,
      probeDurationMs,
      ...(error && { error }),
    });
  },

  presentationPending(
    navigation: TrackedNavigation,
    fields: { bootstrapState: "legacy" | "started"; finalDeadlineMs: number },
  ): void {
    console.info(LOG_TAG, "main window renderer presentation pending", {
      ...identify(navigation),
      navigationKind: navigation.kind,
      navigationDurationMs: navigationDuration(navigation),
      ...fields,
    });
  },

  presentationUnavailable(navigation: TrackedNavigation, reason: string): void {
    console.warn(LOG_TAG, "main window renderer presentation unavailable", {
      ...identify(navigation),
      navigationKind: navigation.kind,
      navigationDurationMs: navigationDuration(navigation),
      reason,
    });
  },

  abortObserved(navigation: TrackedNavigation, fields: { failureEvent: string; isMainFrameLoading: boolean }): void {
    console.info(LOG_TAG, "main window navigation abort observed", { ...identify(navigation), ...fields });
  },

  hidden(
    navigation: TrackedNavigation,
    { currentUrl, ...fields }: NavigationDiagnostic & { currentUrl: string; presentationSource: PresentationSource },
  ): void {
    // The later `url` wins over the one from identify(), so the message names the page on screen.
    // Taking `currentUrl` out of `fields` keeps its raw form out of the log.
    console.info(LOG_TAG, "main window navigation overlay hidden", {
      ...identify(navigation),
      url: describeBlockedDesktopUrl(currentUrl),
      navigationKind: navigation.kind,
      ...fields,
    });
  },

  canceled(navigation: TrackedNavigation, reason: string): void {
    console.info(LOG_TAG, "main window navigation overlay canceled", {
      ...identify(navigation),
      durationMs: navigationDuration(navigation),
      reason,
    });
  },

  // Takes a plain address, since the overlay cancels its tracked navigation before it reports a
  // stranded page.
  stranded(url: string, errorCode: number): void {
    console.warn(LOG_TAG, "main window can't reach another site", { url: describeBlockedDesktopUrl(url), errorCode });
  },

  retryRequested(navigation: TrackedNavigation, phase: string): void {
    console.info(LOG_TAG, "main window navigation retry requested", {
      ...identify(navigation),
      phase,
      status: "requested",
      ...progressOf(navigation),
      reachability: navigation.reachability,
    });
  },
};

/**
 * A redirect can change `targetUrl` while a navigation is tracked, so the id is what ties its
 * messages together.
 */
function identify({ id, targetUrl }: TrackedNavigation) {
  return { url: describeBlockedDesktopUrl(targetUrl), navigationId: id };
}

function progressOf(navigation: TrackedNavigation) {
  return {
    documentFinished: navigation.documentFinished,
    navigationDurationMs: navigationDuration(navigation),
  };
}
