import { isLocalPreviewPort } from "./derive-local-preview-hostname-label.ts";

/** What counts of a port that the selected machine reports. */
export interface LocalPreviewPortEntry {
  protocol?: string | null;
  remotePort: number;
  status: string;
  holderKind?: string | null;
}

const NEVER_ELIGIBLE = ["internal", "excluded_by_rule", "excluded_by_default"];

/** Whether a port may have a stable address. */
export function isLocalPreviewPortEntryEligible({
  holderKind,
  protocol,
  remotePort,
  status,
}: LocalPreviewPortEntry): boolean {
  if (protocol !== "http" || !isLocalPreviewPort(remotePort) || NEVER_ELIGIBLE.includes(status)) return false;
  // The stable address's own listener may be what the port collides with.
  return status !== "local_policy_collision" || holderKind === "desktop_local_preview";
}
