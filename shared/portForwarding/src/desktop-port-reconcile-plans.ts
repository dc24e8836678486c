/*
 * Pairs each reported port with its policy decision and settles which of them get their preferred
 * local port. The plans are sorted first, then one pass hands out local ports to whoever comes
 * first, so the sort order decides each conflict. A losing plan stays in the result, with the
 * winner noted on it.
 */
import {
  type CompiledProjectPortForwardingPolicy,
  lookupProjectPortForwardingPolicy,
  type ProjectPortForwardingDecision,
} from "./compiled-port-forwarding-policy.ts";

export interface PlannedPortEntry {
  remotePort: number;
  internal: boolean;
}

export interface DesktopPortReconcilePlan<Entry extends PlannedPortEntry = PlannedPortEntry> {
  entry: Entry;
  decision: ProjectPortForwardingDecision;
  /** The remote port that already claims this entry's preferred local port; null if none does. */
  policyCollisionRemotePort: number | null;
}

/** Gives the reported ports in the order in which they may claim local ports: a rule's before the default's. */
export function buildDesktopPortReconcilePlans<Entry extends PlannedPortEntry>(
  entries: Iterable<Entry>,
  policy: CompiledProjectPortForwardingPolicy,
): DesktopPortReconcilePlan<Entry>[] {
  // Eligible ports come first, then lower rule indexes, then lower remote ports. The array is new,
  // so the caller's entries keep their order.
  const plans = Array.from(
    entries,
    (entry): DesktopPortReconcilePlan<Entry> => ({
      entry,
      decision: lookupProjectPortForwardingPolicy(policy, entry.remotePort),
      policyCollisionRemotePort: null,
    }),
  ).sort(
    (left, right) =>
      Number(isEligible(right)) - Number(isEligible(left)) ||
      ruleOrder(left) - ruleOrder(right) ||
      left.entry.remotePort - right.entry.remotePort,
  );

  const ownerByLocalPort = new Map<number, number>();
  for (const plan of plans) {
    const localPort = plan.decision.preferredLocalPort;
    if (!isEligible(plan) || localPort === null) continue;
    const owner = ownerByLocalPort.get(localPort);
    // The loser isn't recorded, so a third port with the same wish also points to the first owner.
    if (owner === undefined) ownerByLocalPort.set(localPort, plan.entry.remotePort);
    else plan.policyCollisionRemotePort = owner;
  }
  return plans;
}

function isEligible({ entry, decision }: DesktopPortReconcilePlan): boolean {
  return !entry.internal && decision.activation === "forward";
}

/**
 * The large number puts ports under the default behind those of any rule.
 */
function ruleOrder({ decision }: DesktopPortReconcilePlan): number {
  return decision.source.kind === "rule" ? decision.source.ruleIndex : Number.MAX_SAFE_INTEGER;
}
