import type {
  ProjectPortForwardingDecision,
  ProjectPortForwardingPolicySource,
} from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";

/** What the page sees of the selected machine's ports. */
export interface SelectedPortState extends OwnedPortState {
  /** The machine's stable addresses. Missing right after a selection, until they replace the previous machine's. */
  localPreview?: LocalPreviewSelectedState;
}

export interface OwnedPortState extends DesktopPortState {
  /** The machine whose ports stay on localhost, if one is chosen. */
  localhostOwner: LocalhostOwnerSummary | null;
}

export interface DesktopPortState {
  selectedAlias: string | null;
  executionInstanceId: string | null;
  projectFingerprint: string | null;
  forwardingEnabled: boolean;
  portRuntimeLabel: string | null;
  status: DesktopPortRuntimeStatus;
  error: string | null;
  /** Those of `entries` that can be reached on localhost. */
  forwards: DesktopPortEntry[];
  entries: DesktopPortEntry[];
}

/** "stale": the service is out of reach, and the last known ports are still forwarded. */
export type DesktopPortRuntimeStatus = "waiting" | "connected" | "stale" | "error";

/** A machine's port as the page and the tray show it. */
export interface DesktopPortEntry {
  box: string;
  boxKey?: string;
  remotePort: number;
  desiredLocalPort: number;
  preferredLocalPort: number | null;
  pid?: number;
  processName?: string;
  processCmdline?: string;
  localPort?: number;
  localAddress: string;
  localUrl: string | null;
  protocol: string | null;
  status: DesktopPortEntryStatus;
  holderKind?: DesktopPortHolderKind;
  holderLabel?: string;
  message?: string;
  canApproveAlternate: boolean;
  approvedAlternateLocalPort: number | null;
  sessionPinnedLocalPort: number | null;
  canUnpinAlternate: boolean;
  policyAction: ProjectPortForwardingDecision["action"] | null;
  policySource: ProjectPortForwardingPolicySource | null;
  conflictingRemotePort: number | null;
  suppressedByLocalPreview?: true;
}

export type DesktopPortEntryStatus =
  | "forwarded"
  /** Another of Orvane's programs, such as `fgb connect`, already forwards the same port of the same machine. */
  | "forwarded_elsewhere_same_target"
  | "conflict"
  /** The client itself uses the local port already, or another forwarded port takes precedence. */
  | "local_policy_collision"
  | "internal"
  | "forwarding_disabled"
  | "excluded_by_rule"
  | "excluded_by_default"
  | "localhost_kept_elsewhere";

/** What already occupies the local port that a machine's port should get. */
export type DesktopPortHolderKind =
  | "external"
  | "desktop_local_preview"
  | "desktop_mcp_callback"
  | "desktop"
  | "fgb_connect"
  | "fgb_ssh_proxy"
  | "fgb_ide"
  | "fgb_mount"
  | "fgb_manual"
  | "fgbd"
  /** The operating system refuses the port. */
  | "system";

export interface LocalhostOwnerSummary
  extends Pick<
    DesktopPortRuntimeContext,
    "executionInstanceId" | "primaryInstanceId" | "primaryAlias" | "projectFingerprint"
  > {
  label: string;
  clientThreadId: string | null;
}

/** The selected machine's stable addresses. */
export interface LocalPreviewSelectedState {
  executionInstanceId: string | null;
  enabled: boolean;
  hostname: string | null;
  wakeOnRequest: boolean;
  entries: { remotePort: number; localUrl: string; status: LocalPreviewRouteStatus; message: string | null }[];
}

export type LocalPreviewRouteStatus = "app_not_detected" | "local_port_in_use" | "ready" | "unavailable";
