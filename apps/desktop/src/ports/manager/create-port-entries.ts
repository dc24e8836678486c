import type { PortTimer, PortTimers } from "../claims/port-timers.ts";
import type { PortEntry, ReportedPort } from "../entries/port-entry.ts";

export const REMOTE_PORT_DISAPPEAR_GRACE_MS = 1_000;

/** The ports that the selected machine has reported, in the order in which they came. */
export function createPortEntries({
  onVanished,
  timers,
}: {
  /** Called when the machine has not reported the port for a while. */
  onVanished(entry: PortEntry): void;
  timers: PortTimers;
}) {
  const entries = new Map<number, PortEntry>();
  const vanishing = new Map<PortEntry, PortTimer>();

  return {
    get: (remotePort: number) => entries.get(remotePort),
    list: () => [...entries.values()],
    isVanishing: (entry: PortEntry) => vanishing.has(entry),
    remove(entry: PortEntry): void {
      keep(entry);
      entries.delete(entry.remotePort);
    },
    update(ports: ReadonlyMap<number, ReportedPort>, executionInstanceId: string | null): void {
      for (const [remotePort, port] of ports) {
        const entry = entries.get(remotePort);
        if (entry) keep(Object.assign(entry, port));
        else entries.set(remotePort, createEntry(remotePort, port, executionInstanceId));
      }
      for (const entry of entries.values()) {
        // Keeps a missing port for a moment, since its server may be restarting.
        if (ports.has(entry.remotePort) || vanishing.has(entry)) continue;
        vanishing.set(
          entry,
          timers.after(REMOTE_PORT_DISAPPEAR_GRACE_MS, () => onVanished(entry)),
        );
      }
    },
  };

  function keep(entry: PortEntry): void {
    vanishing.get(entry)?.cancel();
    vanishing.delete(entry);
  }
}

function createEntry(remotePort: number, port: ReportedPort, executionInstanceId: string | null): PortEntry {
  return {
    ...port,
    remotePort,
    executionInstanceId,
    placement: null,
    forward: null,
    policyDecision: null,
    alternateApproved: false,
    approvedAlternateLocalPort: null,
  };
}
