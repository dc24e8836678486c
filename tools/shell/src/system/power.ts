/*
 * Simulates power state in a few variables that a caller sets and the client reads through the
 * monitor. `change` updates the state and emits the matching event, while `setIdleSeconds` stays
 * silent, so idle time must be asked for.
 */
import { EventEmitter } from "node:events";
import type { PlatformPowerMonitor, PlatformPowerSaveBlocker } from "../../../../apps/desktop/src/platform/system.ts";

export type PowerChange = "lock" | "sleep" | "unlock" | "wake";

export interface Power {
  powerMonitor: PlatformPowerMonitor;
  powerSaveBlocker: PlatformPowerSaveBlocker;
  change(change: PowerChange): void;
  setIdleSeconds(seconds: number): void;
  isLocked(): boolean;
  isAsleep(): boolean;
  blockers(): string[];
}

/** The computer's sleep, lock and idle time, as scripts and the live page set them. */
export function createPower(): Power {
  const events = new EventEmitter();
  const blockers = new Map<number, string>();
  let lastBlocker = 0;
  let locked = false;
  let asleep = false;
  let idleSeconds = 0;

  return {
    powerMonitor: Object.assign(events, {
      // Locked wins over idle. With a threshold of 60, 59 idle seconds are "active" and 60 are
      // "idle".
      getSystemIdleState: (threshold: number) => (locked ? "locked" : idleSeconds >= threshold ? "idle" : "active"),
      getSystemIdleTime: () => idleSeconds,
    } satisfies Pick<PlatformPowerMonitor, "getSystemIdleState" | "getSystemIdleTime">),
    powerSaveBlocker: {
      start(type) {
        blockers.set(++lastBlocker, type);
        // The id is what `stop` needs; ids start at 1 and aren't reused, so stopping twice can't
        // end another blocker.
        return lastBlocker;
      },
      stop(id) {
        blockers.delete(id);
      },
    },
    change(change) {
      // Sleep and lock are separate: waking the computer doesn't unlock it.
      if (change === "sleep" || change === "wake") asleep = change === "sleep";
      if (change === "lock" || change === "unlock") locked = change === "lock";
      // Emitted after the flags are set, so listeners read the new state.
      events.emit({ lock: "lock-screen", sleep: "suspend", unlock: "unlock-screen", wake: "resume" }[change]);
    },
    setIdleSeconds(seconds) {
      idleSeconds = seconds;
    },
    isLocked: () => locked,
    isAsleep: () => asleep,
    blockers: () => [...blockers.values()],
  };
}
