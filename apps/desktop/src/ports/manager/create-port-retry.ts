import { type LeasedListenerPlace, lookAtPort } from "../claims/open-leased-listener.ts";
import type { PortTimer, PortTimers } from "../claims/port-timers.ts";
import type { PortEntry } from "../entries/port-entry.ts";

const RECONCILE_RETRY_MS = 1_000;

const RETRIED_STATUSES = ["conflict", "local_policy_collision", "forwarded_elsewhere_same_target"];

export interface PortRetryDeps extends Omit<LeasedListenerPlace, "listenOnLocalhostPort"> {
  /** Runs a step that may claim ports. */
  inTurn(step: () => Promise<void>): void;
  listEntries(): readonly PortEntry[];
  onFreed(): Promise<void>;
  timers: PortTimers;
}

/** Looks at the taken ports for which entries wait: others give them back without a word. */
export function createPortRetry({ inTurn, listEntries, onFreed, timers, ...place }: PortRetryDeps) {
  let timer: PortTimer | null = null;
  return {
    /** Goes on until a port may be free. */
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

  /** Asked every second for as long as a program of this computer has the port, which can be months. */
  async function isStillTaken({ alternateApproved, approvedAlternateLocalPort, placement, policyDecision }: PortEntry) {
    const localPort = approvedAlternateLocalPort ?? policyDecision?.preferredLocalPort;
    const isLeased = placement?.holderKind !== "external" && placement?.holderKind !== "system";
    if (isLeased || alternateApproved || !localPort) return false;
    // Whoever of the family has it by now may share it.
    return lookAtPort(localPort, place).then(
      () => false,
      () => true,
    );
  }
}
