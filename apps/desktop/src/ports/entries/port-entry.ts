import type { ProjectPortForwardingDecision } from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { DesktopPortEntryStatus } from "../../bridge/contract/port-state.ts";
import type { PortHolderDescription } from "./describe-port-holder.ts";

/** Where a machine's port is on this computer, or why it has no local port. */
export interface PortPlacement extends PortHolderDescription {
  status: DesktopPortEntryStatus;
  message: string | null;
  visibleLocalPort: number | null;
  /** The remote port that has priority for the same local port. */
  conflictingRemotePort: number | null;
  /** The local port can be claimed only if a rule of the project names it, so retrying alone is pointless. */
  needsRule: boolean;
}

/** Serves a machine's port on a local port. */
export interface PortForward {
  /** "shared" if the port uses the listener of a stable local URL. */
  readonly kind: "listener" | "shared";
  readonly localPort: number;
  /** Whether launchd holds the port. */
  readonly relayed: boolean;
  /** Frees the local port; connections may live on for the drain time, which can be `Infinity`. */
  stop(drainMs: number): Promise<void>;
}

export interface ReportedPort {
  appProtocol: string | null;
  pid: number | null;
  processName: string | null;
  processCmdline: string | null;
  internal: boolean;
}

/** A port on which a program of the selected machine listens. */
export interface PortEntry extends ReportedPort {
  readonly remotePort: number;
  readonly executionInstanceId: string | null;
  /** Where the port is on this computer; null before the first reconcile. */
  placement: PortPlacement | null;
  forward: PortForward | null;
  policyDecision: ProjectPortForwardingDecision | null;
  /** The person has approved another local port, and the search for one isn't finished. */
  alternateApproved: boolean;
  /** The alternative local port that was found after the person had approved one. */
  approvedAlternateLocalPort: number | null;
}

export function createPlacement(
  status: DesktopPortEntryStatus,
  details: Partial<Omit<PortPlacement, "status">> = {},
): PortPlacement {
  return {
    status,
    holderKind: null,
    holderLabel: null,
    message: null,
    visibleLocalPort: null,
    conflictingRemotePort: null,
    needsRule: false,
    ...details,
  };
}

/** Whether the person can be offered another local port for the entry. */
export function isAlternateOfferable({ placement, policyDecision, internal }: PortEntry): boolean {
  const isTaken = placement?.status === "conflict" || placement?.status === "local_policy_collision";
  return isTaken && !internal && policyDecision?.activation === "forward";
}
