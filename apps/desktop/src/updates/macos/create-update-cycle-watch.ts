const MINUTE_MS = 60_000;
export const UPDATE_CYCLE_START_OVERDUE_MS = 120 * MINUTE_MS;
export const UPDATE_CYCLE_FINISH_OVERDUE_MS = 240 * MINUTE_MS;

export interface OverdueCycle {
  overdueForMs: number;
  rule: "cycle-finish-overdue" | "cycle-start-overdue";
}

/**
 * Tells whether a helper begins and ends its update cycles in time. Only time in which the computer is awake counts: a
 * helper does nothing while it sleeps.
 */
export function createUpdateCycleWatch(now = () => performance.now()) {
  let awakeMs = 0;
  let sampledAtMs = now();
  let isSuspended = false;
  let isCycleOpen = false;
  /** Awake time at which the open cycle began, or the last one ended. */
  let sinceMs = 0;
  let eventCount = 0;

  return {
    handleSystemSuspend() {
      sampleAwakeTime();
      isSuspended = true;
    },
    handleSystemResume() {
      isSuspended = false;
      sampledAtMs = now();
    },
    handleHelperStarted() {
      isCycleOpen = false;
      startOver();
    },
    handleCycleStarted() {
      eventCount += 1;
      // Keeps the start time of an open cycle: the helper reports its start again when it turns to the user.
      if (!isCycleOpen) startOver();
      isCycleOpen = true;
    },
    handleCycleFinished() {
      eventCount += 1;
      isCycleOpen = false;
      startOver();
    },
    /** How many times the helper has reported the start or the end of a cycle. */
    getEventCount: () => eventCount,
    startOver,
    findOverdue(): OverdueCycle | null {
      const overdueForMs = Math.round(sampleAwakeTime() - sinceMs);
      if (overdueForMs < (isCycleOpen ? UPDATE_CYCLE_FINISH_OVERDUE_MS : UPDATE_CYCLE_START_OVERDUE_MS)) return null;
      return { overdueForMs, rule: isCycleOpen ? "cycle-finish-overdue" : "cycle-start-overdue" };
    },
  };

  function startOver(): void {
    sinceMs = sampleAwakeTime();
  }

  function sampleAwakeTime(): number {
    if (isSuspended) return awakeMs;
    const sample = now();
    awakeMs += Math.max(0, sample - sampledAtMs);
    sampledAtMs = sample;
    return awakeMs;
  }
}
