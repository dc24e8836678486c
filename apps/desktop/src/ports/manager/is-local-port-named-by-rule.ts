import type { ProjectPortForwardingDecision } from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { ProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";

/**
 * Whether the decision comes from a rule that names this local port: the rule sets the local ports, or is for a single
 * port. A rule for a range of remote ports that sets no local ports doesn't count.
 */
export function isLocalPortNamedByRule(
  localPort: number,
  { preferredLocalPort, source }: ProjectPortForwardingDecision,
  { rules }: ProjectPortForwardingSettings,
): boolean {
  if (source.kind !== "rule" || localPort !== preferredLocalPort) return false;
  const rule = rules[source.ruleIndex];
  const isTranslated = rule?.action === "forward" && rule.localStartPort !== null;
  return isTranslated || source.remote.startPort === source.remote.endPort;
}
