import type { AnyLocalPrepSnapshot, DesktopLocalPrepSnapshot } from "@orvane/init-prep/state/local-prep-snapshot";

/** False for a project that was given up, be it in another place. */
export function isOnItsWay(snapshot: AnyLocalPrepSnapshot): snapshot is DesktopLocalPrepSnapshot {
  return snapshot.phase !== "destroyed" && snapshot.phase !== "project_selection";
}
