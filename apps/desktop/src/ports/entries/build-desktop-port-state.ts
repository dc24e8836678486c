import type {
  ProjectPortForwardingDecision,
  ProjectPortForwardingPolicySource,
} from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopPortHolderKind } from "./describe-port-holder.ts";
import { buildForwardLocalAddress, buildForwardLocalUrl } from "./forward-labels.ts";
import { type DesktopPortEntryStatus, isAlternateOfferable, type PortEntry, type PortPlacement } from "./port-entry.ts";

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

export interface DesktopPortState {
  selectedAlias: string | null;
  executionInstanceId: string | null;
  projectFingerprint: string | null;
  forwardingEnabled: boolean;
  portRuntimeLabel: string | null;
  status: DesktopPortRuntimeStatus;
  error: string | null;
  /** Those of `entries` that localhost leads to. */
  forwards: DesktopPortEntry[];
  entries: DesktopPortEntry[];
}

export interface PortStateSource {
  context: DesktopPortRuntimeContext | null;
  discoverOnly: boolean;
  entries: Iterable<PortEntry>;
  error: string | null;
  selectedAlias: string | null;
  status: DesktopPortRuntimeStatus;
  suppressedRemotePorts: ReadonlySet<number>;
}

export function buildDesktopPortState(source: PortStateSource): DesktopPortState {
  const { context, error, selectedAlias, status } = source;
  const executionInstanceId = context?.executionInstanceId ?? null;
  const entries: DesktopPortEntry[] = [];
  for (const entry of source.entries) {
    if (entry.placement && entry.executionInstanceId === executionInstanceId) {
      entries.push(buildRow(entry, entry.placement, source));
    }
  }
  entries.sort((left, right) => left.remotePort - right.remotePort);
  return {
    selectedAlias,
    executionInstanceId,
    projectFingerprint: context?.projectFingerprint ?? null,
    forwardingEnabled: context?.portForwarding.enabled ?? true,
    portRuntimeLabel: buildRuntimeLabel(source),
    status,
    error,
    forwards: entries.filter((row) => row.status === "forwarded" || row.status === "forwarded_elsewhere_same_target"),
    entries,
  };
}

function buildRow(entry: PortEntry, placement: PortPlacement, source: PortStateSource): DesktopPortEntry {
  const { appProtocol, approvedAlternateLocalPort, pid, policyDecision, processCmdline, processName, remotePort } =
    entry;
  const { conflictingRemotePort, holderKind, holderLabel, message, status, visibleLocalPort } = placement;
  const boxKey = source.context ? `instance:${source.context.executionInstanceId}` : source.selectedAlias;
  const preferredLocalPort = policyDecision?.preferredLocalPort ?? null;
  const address = { localPort: visibleLocalPort, protocol: appProtocol };
  return {
    box: buildRuntimeLabel(source) ?? "",
    ...(boxKey !== null && { boxKey }),
    remotePort,
    desiredLocalPort: preferredLocalPort ?? remotePort,
    preferredLocalPort,
    ...(pid !== null && { pid }),
    ...(processName && { processName }),
    ...(processCmdline && { processCmdline }),
    ...(visibleLocalPort !== null && { localPort: visibleLocalPort }),
    localAddress: buildForwardLocalAddress(address),
    localUrl: buildForwardLocalUrl(address),
    protocol: appProtocol,
    status,
    ...(holderKind !== null && { holderKind }),
    ...(holderLabel !== null && { holderLabel }),
    ...(message !== null && { message }),
    canApproveAlternate: !source.discoverOnly && !entry.alternateApproved && isAlternateOfferable(entry),
    approvedAlternateLocalPort,
    sessionPinnedLocalPort: approvedAlternateLocalPort,
    canUnpinAlternate: approvedAlternateLocalPort !== null,
    policyAction: policyDecision?.action ?? null,
    policySource: policyDecision?.source ?? null,
    conflictingRemotePort,
    ...(source.suppressedRemotePorts.has(remotePort) && { suppressedByLocalPreview: true }),
  };
}

function buildRuntimeLabel({ context, selectedAlias }: PortStateSource): string | null {
  if (!context) return selectedAlias;
  const isOtherMachine = context.executionInstanceId !== context.primaryInstanceId;
  return isOtherMachine ? `${context.primaryAlias} (forgebay)` : context.primaryAlias;
}
