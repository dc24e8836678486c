import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { DesktopPortEntry, DesktopPortRuntimeStatus, DesktopPortState } from "../../bridge/contract/port-state.ts";
import { buildForwardLocalAddress, buildForwardLocalUrl } from "./forward-labels.ts";
import { isAlternateOfferable, type PortEntry, type PortPlacement } from "./port-entry.ts";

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
