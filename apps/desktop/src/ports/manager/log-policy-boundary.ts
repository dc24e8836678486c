/*
 * Writes one debug message that sums up a project's forwarding policy and how its port entries
 * fared, as counts without port numbers.
 */
import type { DesktopPortRuntimeContext } from "@orvane/port-forwarding/desktop-port-runtime-context";
import type { PortEntry } from "../entries/port-entry.ts";

export function logPolicyBoundary(
  logger: Pick<Console, "debug">,
  event: "runtime_selected" | "policy_reconciled",
  { portForwarding, projectFingerprint }: DesktopPortRuntimeContext,
  entries: readonly PortEntry[],
): void {
  const reasonCounts: Record<string, number> = {};
  for (const { placement } of entries) {
    // An entry without a placement counts as a conflict: together with one whose status is
    // "conflict" it gives { conflict: 2 }.
    const status = placement?.status ?? "conflict";
    reasonCounts[status] = (reasonCounts[status] ?? 0) + 1;
  }
  logger.debug("[desktop-port-forwarding] policy boundary", {
    event,
    projectFingerprint,
    enabled: portForwarding.enabled,
    defaultAction: portForwarding.defaultAction,
    ruleCount: portForwarding.rules.length,
    detectedPortCount: entries.length,
    reasonCounts,
  });
}
