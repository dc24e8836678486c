/*
 * Builds a page's object from three sets of methods: plain channel methods, a relay of local-prep
 * snapshots, and numbered progress subscriptions. The relay listens on its channel from creation
 * on and passes each snapshot to the listeners it concerns. A progress subscription sends its own
 * request to the main process and picks out its events by an id made here.
 */
import type { AnyLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";
import { fieldOf } from "../contract/event-readers.ts";
import {
  type DesktopInitProgressSubscriptionRequest,
  initChannels,
  initProgressChannels,
  localPrepEvents,
} from "../contract/init.ts";
import { createSubscriptions, isListener, neverSubscribed, tell, type Unsubscribe } from "./listeners.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

type SnapshotListener = (snapshot: AnyLocalPrepSnapshot) => void;
type ProgressListener = (progress: unknown) => void;

export function createDesktopInit(ipc: PageIpc) {
  return { ...pageObject(initChannels, ipc), ...followLocalPrep(ipc), ...followInitProgress(ipc) };
}

/** Keeps each project's latest snapshot for views that open later. */
function followLocalPrep(ipc: PageIpc) {
  const latest = new Map<string, AnyLocalPrepSnapshot>();
  const listeners = createSubscriptions<SnapshotListener, { projectId: string | null }>();

  pageObject(localPrepEvents, ipc).snapshot((snapshot) => {
    const projectId = readProjectId(snapshot.repo);
    // A snapshot without a usable project id is not stored, but listeners that named no project
    // still hear it.
    if (projectId) latest.set(projectId, snapshot);
    for (const { listener, details } of listeners.current()) {
      // A snapshot of "p1" reaches listeners with null or "p1", not one with "p2".
      if (details.projectId === null || details.projectId === projectId) tell(listener, snapshot);
    }
  });

  return {
    subscribeLocalPrepSnapshot(listener: SnapshotListener, request?: { projectId?: string }): Unsubscribe {
      if (!isListener(listener)) return neverSubscribed;
      const projectId = readProjectId(request);
      const unsubscribe = listeners.add(listener, { projectId });
      const snapshot = projectId && latest.get(projectId);
      if (snapshot) tell(listener, snapshot);
      return unsubscribe;
    },
  };
}

function followInitProgress(ipc: PageIpc) {
  const lines = pageObject(initProgressChannels, ipc);
  let nextNumber = 1;

  return {
    /** Calls the listener with each new progress of one job, or with `{ error }`. */
    subscribeProgress(
      request: Omit<DesktopInitProgressSubscriptionRequest, "subscriptionId">,
      listener: ProgressListener,
    ): Unsubscribe {
      if (!isListener(listener)) return neverSubscribed;
      const subscriptionId = `desktop-init-progress-${nextNumber++}`;
      // Listens before the request goes out, so that progress sent at once isn't missed.
      const stopListening = lines.changed((event) => {
        // Progress of all this page's subscriptions arrives on the same channel.
        if (fieldOf(event, "subscriptionId") !== subscriptionId) return;
        tell(listener, Object.hasOwn(event, "error") ? { error: fieldOf(event, "error") } : fieldOf(event, "progress"));
      });
      lines.subscribe({ ...request, subscriptionId }).catch((error: unknown) => {
        tell(listener, { error: error instanceof Error ? error.message : String(error) });
      });
      return () => {
        stopListening();
        lines.unsubscribe({ subscriptionId }).catch(() => {});
      };
    },
  };
}

function readProjectId(value: unknown): string | null {
  const projectId = fieldOf(value, "projectId");
  // Returns the trimmed id: " p1 " becomes "p1" and "  " becomes null, so stored and requested ids
  // match.
  return (typeof projectId === "string" && projectId.trim()) || null;
}
