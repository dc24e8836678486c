/*
 * Turns an ordered list of port rules into a sorted table of intervals without gaps, then answers
 * for single ports from that table. Compilation cuts the port range at the edges of the rules,
 * finds the first matching rule for each piece, and joins neighbours with the same source. A
 * lookup is a binary search, which relies on the order that compilation produced. The `enabled`
 * switch doesn't shape the intervals; it takes effect only at lookup.
 */
import {
  assertPort,
  normalizeProjectPortForwardingSettings,
  type PortSpan,
  PROJECT_PORT_FORWARDING_MAX_PORT,
  PROJECT_PORT_FORWARDING_MIN_PORT,
  type ProjectPortForwardingAction,
  ProjectPortForwardingPolicyError,
  type ProjectPortForwardingSettings,
} from "./project-port-forwarding-policy.ts";

export type ProjectPortForwardingPolicySource =
  | { kind: "default" }
  /** `remote` is the rule's whole span, also where the rule governs only a part of it. */
  | { kind: "rule"; ruleId: string; ruleIndex: number; remote: PortSpan };

export interface ProjectPortForwardingInterval {
  remote: PortSpan;
  action: ProjectPortForwardingAction;
  source: ProjectPortForwardingPolicySource;
  /** Local port minus remote port; null where nothing is forwarded. */
  localPortOffset: number | null;
}

/** The intervals are sorted and disjoint, and cover every port. */
export interface CompiledProjectPortForwardingPolicy {
  enabled: boolean;
  intervals: ProjectPortForwardingInterval[];
}

export interface ProjectPortForwardingDecision {
  activation: "forward" | "excluded" | "forwarding_disabled";
  action: ProjectPortForwardingAction;
  preferredLocalPort: number | null;
  source: ProjectPortForwardingPolicySource;
  interval: ProjectPortForwardingInterval;
}

export function compileProjectPortForwardingPolicy(settings: unknown): CompiledProjectPortForwardingPolicy {
  const policy = normalizeProjectPortForwardingSettings(settings);
  // Each edge is the first port of a piece, so a rule's end adds `endPort + 1`. The final 65536
  // only closes the last piece. One rule for 3000-3999 gives 1, 3000, 4000 and 65536. The set
  // drops repeated edges, which would otherwise make empty pieces.
  const edges = new Set([PROJECT_PORT_FORWARDING_MIN_PORT, PROJECT_PORT_FORWARDING_MAX_PORT + 1]);
  for (const { remote } of policy.rules) edges.add(remote.startPort).add(remote.endPort + 1);
  // Without the numeric comparison, the sort would go by text and put 10000 before 3000.
  const boundaries = [...edges].sort((left, right) => left - right);

  const intervals: ProjectPortForwardingInterval[] = [];
  for (const [index, startPort] of boundaries.slice(0, -1).entries()) {
    const endPort = boundaries[index + 1]! - 1;
    // No rule begins or ends within a piece, so the rule for its first port holds for all of it.
    const next = { remote: { startPort, endPort }, ...governPort(policy, startPort) };
    const last = intervals.at(-1);
    // Happens where a later rule has an edge inside an earlier one. The span changed here was
    // created in this loop, so no rule is altered.
    if (last && isSameSource(last.source, next.source)) last.remote.endPort = endPort;
    else intervals.push(next);
  }
  return { enabled: policy.enabled, intervals };
}

export function lookupProjectPortForwardingPolicy(
  policy: CompiledProjectPortForwardingPolicy,
  remotePort: number,
): ProjectPortForwardingDecision {
  assertPort(remotePort, "remotePort");
  const interval = findInterval(policy.intervals, remotePort);
  // Compiled intervals cover every port, so only intervals made or changed elsewhere can lead
  // here.
  if (!interval) {
    throw new ProjectPortForwardingPolicyError(
      `Compiled policy does not cover remote port ${remotePort}.`,
      "missing_interval",
    );
  }
  const { action, localPortOffset, source } = interval;
  const permitted = action === "forward" ? "forward" : "excluded";
  return {
    activation: policy.enabled ? permitted : "forwarding_disabled",
    action,
    preferredLocalPort: localPortOffset === null ? null : remotePort + localPortOffset,
    source,
    interval,
  };
}

function governPort(
  { defaultAction, rules }: ProjectPortForwardingSettings,
  port: number,
): Omit<ProjectPortForwardingInterval, "remote"> {
  // The first match wins, even over a narrower rule further down. With no match the index is -1,
  // which yields no rule and so leads to the default.
  const ruleIndex = rules.findIndex(({ remote }) => remote.startPort <= port && port <= remote.endPort);
  const rule = rules[ruleIndex];
  if (!rule) {
    return {
      action: defaultAction,
      source: { kind: "default" },
      localPortOffset: defaultAction === "forward" ? 0 : null,
    };
  }
  // The offset can be negative: remote 65000 to local 1000 gives -64000.
  return {
    action: rule.action,
    source: { kind: "rule", ruleId: rule.id, ruleIndex, remote: { ...rule.remote } },
    localPortOffset:
      rule.action === "forward" ? (rule.localStartPort ?? rule.remote.startPort) - rule.remote.startPort : null,
  };
}

/** Neighbouring intervals with the same source can be merged: they also have the same action and offset. */
function isSameSource(left: ProjectPortForwardingPolicySource, right: ProjectPortForwardingPolicySource): boolean {
  if (left.kind === "rule" && right.kind === "rule") return left.ruleIndex === right.ruleIndex;
  return left.kind === right.kind;
}

function findInterval(
  intervals: readonly ProjectPortForwardingInterval[],
  port: number,
): ProjectPortForwardingInterval | undefined {
  let low = 0;
  let high = intervals.length - 1;
  while (low <= high) {
    // Both bounds are inclusive and `middle` is left out of the next range, so the search ends.
    const middle = low + Math.floor((high - low) / 2);
    const interval = intervals[middle]!;
    if (port < interval.remote.startPort) high = middle - 1;
    else if (port > interval.remote.endPort) low = middle + 1;
    else return interval;
  }
  return undefined;
}
