import { readText } from "@orvane/forgebay-core/read-value";
import {
  createDefaultProjectPortForwardingSettings,
  normalizeProjectPortForwardingSettings,
  type ProjectPortForwardingSettings,
} from "./project-port-forwarding-policy.ts";

/** The selected machine and its project's forwarding policy, as the web application names them. */
export interface DesktopPortRuntimeContext {
  /** The alias under which tunnels to the machine are opened. */
  primaryAlias: string;
  primaryInstanceId: string;
  /** The machine whose ports are listed and forwarded. It may be another than the primary one. */
  executionInstanceId: string;
  computeProvider: "e2b";
  projectFingerprint: string;
  portForwarding: ProjectPortForwardingSettings;
}

/** Gives null for an incomplete context, but throws for one whose policy is invalid. */
export function normalizeDesktopPortRuntimeContext(value: unknown): DesktopPortRuntimeContext | null {
  if (!value) return null;
  const context = value as Record<keyof DesktopPortRuntimeContext, unknown>;
  const primaryAlias = readText(context.primaryAlias);
  const primaryInstanceId = readText(context.primaryInstanceId);
  const executionInstanceId = readText(context.executionInstanceId);
  if (!primaryAlias || !primaryInstanceId || !executionInstanceId || context.computeProvider !== "e2b") return null;
  return {
    primaryAlias,
    primaryInstanceId,
    executionInstanceId,
    computeProvider: "e2b",
    projectFingerprint: readText(context.projectFingerprint) || primaryInstanceId,
    portForwarding: normalizeProjectPortForwardingSettings(
      context.portForwarding ?? createDefaultProjectPortForwardingSettings(),
    ),
  };
}

/** Whether both name the same machine; their policies may differ. */
export function desktopPortRuntimeContextsEqual(
  left: DesktopPortRuntimeContext | null,
  right: DesktopPortRuntimeContext | null,
): boolean {
  if (!left || !right) return left === right;
  return (
    left.primaryAlias === right.primaryAlias &&
    left.primaryInstanceId === right.primaryInstanceId &&
    left.executionInstanceId === right.executionInstanceId &&
    left.computeProvider === right.computeProvider &&
    left.projectFingerprint === right.projectFingerprint
  );
}

export function desktopPortPoliciesEqual(
  left: ProjectPortForwardingSettings | null,
  right: ProjectPortForwardingSettings | null,
): boolean {
  return JSON.stringify(left) === JSON.stringify(right);
}
