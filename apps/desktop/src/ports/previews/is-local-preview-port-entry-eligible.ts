import { isLocalPreviewPort } from "./derive-local-preview-hostname-label.ts";

/** The fields of a reported port that decide whether it may have a stable address. */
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
  // A collision with the listener of stable addresses doesn't count: the port can share it.
  return status !== "local_policy_collision" || holderKind === "desktop_local_preview";
}
