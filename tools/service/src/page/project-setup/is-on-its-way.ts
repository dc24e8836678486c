import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";

/** False if the client has no state for the project: it was given up, or never begun. */
export function isOnItsWay(snapshot: AnyLocalPrepSnapshot): snapshot is DesktopLocalPrepSnapshot {
  return snapshot.phase !== "destroyed" && snapshot.phase !== "project_selection";
}
