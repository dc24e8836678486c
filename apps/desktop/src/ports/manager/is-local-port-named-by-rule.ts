import type { ProjectPortForwardingDecision } from "@orvane/port-forwarding/compiled-port-forwarding-policy";
import type { ProjectPortForwardingSettings } from "@orvane/port-forwarding/project-port-forwarding-policy";

/** Whether a rule asks for this very port. One for a range of ports covers it without asking for it. */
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
