import type { ManagedDaemonControlTarget } from "@orvane/forgebay-core/machine-protocols/control-grant";
import { readText } from "@orvane/forgebay-core/read-value";

export function buildManagedDaemonTargetRequest({ instanceId }: { instanceId: string }): { instanceId: string } {
  const id = readText(instanceId);
  if (!id) throw new Error("Managed daemon target requires an instance id.");
  return { instanceId: id };
}

/** The target's members are checked where they are used: for the daemon's address and in its handshake. */
export function readManagedDaemonTarget(answer: unknown): ManagedDaemonControlTarget {
  if (!answer) throw new Error("This box is unavailable.");
  return answer as ManagedDaemonControlTarget;
}
