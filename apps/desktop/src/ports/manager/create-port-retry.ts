import { type LeasedListenerPlace, lookAtPort } from "../claims/open-leased-listener.ts";
import type { PortTimer, PortTimers } from "../claims/port-timers.ts";
import type { PortEntry } from "../entries/port-entry.ts";

const RECONCILE_RETRY_MS = 1_000;

const RETRIED_STATUSES = ["conflict", "local_policy_collision", "forwarded_elsewhere_same_target"];

export interface PortRetryDeps extends Omit<LeasedListenerPlace, "listenOnLocalhostPort"> {
  /** Runs a step after earlier ones, since only one at a time may claim or free ports. */
  inTurn(step: () => Promise<void>): void;
  listEntries(): readonly PortEntry[];
  onFreed(): Promise<void>;
  timers: PortTimers;
}

/** Checks every second whether the taken ports that entries wait for are free: nothing announces that. */
export function createPortRetry({ inTurn, listEntries, onFreed, timers, ...place }: PortRetryDeps) {
  let timer: PortTimer | null = null;
  return {
    /** Repeats the check until a port may be free. */
    start,
    stop(): void {
      timer?.cancel();
      timer = null;
    },
  };

  function start(): void {
    const waiting = listEntries().filter(
      ({ placement }) => placement && RETRIED_STATUSES.includes(placement.status) && !placement.needsRule,
    );
    if (timer || waiting.length === 0) return;
    timer = timers.after(RECONCILE_RETRY_MS, () => {
      timer = null;
      inTurn(async () => {
        const areTaken = await Promise.all(waiting.map(isStillTaken));
        if (areTaken.includes(false)) await onFreed();
        else start();
      });
    });
  }

  /** Must stay cheap: it runs every second while a program of this computer has the port, which can be months. */
  async function isStillTaken({ alternateApproved, approvedAlternateLocalPort, placement, policyDecision }: PortEntry) {
    const localPort = approvedAlternateLocalPort ?? policyDecision?.preferredLocalPort;
    const isLeased = placement?.holderKind !== "external" && placement?.holderKind !== "system";
    if (isLeased || alternateApproved || !localPort) return false;
    // A port with a lease doesn't count as taken: its holder may share it.
    return lookAtPort(localPort, place).then(
      () => false,
      () => true,
    );
  }
}
