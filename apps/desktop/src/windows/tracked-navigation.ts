/** How a finished navigation went. The web application reads it after a reload. */
export interface NavigationDiagnostic {
  completedAtMs: number;
  delayedStatusShown: boolean;
  durationMs: number;
  probeCount: number;
  reachability: "not_checked" | "reachable" | "unreachable";
}

/** How the client learned that the page shows something: by looking into its document, or from its own report. */
export type PresentationSource = "legacy-root" | "signal";

export type NavigationKind = "reload" | "startup";

/** A navigation of the main window to a new document of the web application, until the document has shown itself. */
export interface TrackedNavigation {
  readonly id: number;
  readonly kind: NavigationKind;
  readonly startedAtMs: number;
  reachability: NavigationDiagnostic["reachability"];
  probeCount: number;
  targetUrl: string;
  requestedAtMs: number;
  documentFinished: boolean;
  failureObserved: boolean;
}

export function startNavigation(id: number, kind: NavigationKind, targetUrl: string): TrackedNavigation {
  return { id, kind, startedAtMs: Date.now(), reachability: "not_checked", probeCount: 0, ...freshDocument(targetUrl) };
}

/**
 * Another document was requested before the first was there: the same wait goes on, with its start time and probe
 * count.
 */
export function retargetNavigation(navigation: TrackedNavigation, targetUrl: string): void {
  Object.assign(navigation, freshDocument(targetUrl));
}

export function diagnoseNavigation(
  navigation: TrackedNavigation,
  { delayedStatusShown }: Pick<NavigationDiagnostic, "delayedStatusShown">,
): NavigationDiagnostic {
  return {
    completedAtMs: Date.now(),
    delayedStatusShown,
    durationMs: navigationDuration(navigation),
    probeCount: navigation.probeCount,
    reachability: navigation.reachability,
  };
}

export function navigationDuration({ startedAtMs }: TrackedNavigation): number {
  return Math.max(0, Date.now() - startedAtMs);
}

export function isSameDocument(a: string, b: string): boolean {
  const [first, second] = [URL.parse(a), URL.parse(b)];
  if (!first || !second) return a === b;
  first.hash = "";
  second.hash = "";
  return first.href === second.href;
}

function freshDocument(targetUrl: string) {
  return { targetUrl, requestedAtMs: Date.now(), documentFinished: false, failureObserved: false };
}
