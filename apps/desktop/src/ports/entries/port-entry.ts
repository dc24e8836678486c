import type { ProjectPortForwardingDecision } from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { DesktopPortEntryStatus } from "../../bridge/contract/port-state.ts";
import type { PortHolderDescription } from "./describe-port-holder.ts";

/** What became of a machine's port on this computer. */
export interface PortPlacement extends PortHolderDescription {
  status: DesktopPortEntryStatus;
  message: string | null;
  visibleLocalPort: number | null;
  /** The remote port that comes first to the same local port. */
  conflictingRemotePort: number | null;
  /** Only a rule of the project opens the local port: waiting for it would be in vain. */
  needsRule: boolean;
}

/** Serves a machine's port on a local one. */
export interface PortForward {
  /** "shared": through the listener of a stable local URL. */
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
  /** Null until the first reconcile has found it a place. */
  placement: PortPlacement | null;
  forward: PortForward | null;
  policyDecision: ProjectPortForwardingDecision | null;
  /** The person allows another local port, and the search for it has not ended yet. */
  alternateApproved: boolean;
  /** The local port that such a search has found. */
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

/** Whether the person can have the port on another local port instead. */
export function isAlternateOfferable({ placement, policyDecision, internal }: PortEntry): boolean {
  const isTaken = placement?.status === "conflict" || placement?.status === "local_policy_collision";
  return isTaken && !internal && policyDecision?.activation === "forward";
}
