/*
 * Reports the user's activity on a steady tick and at each lock and unlock. Each report asks the
 * system anew, so nothing is remembered but the timer.
 */
import type { SendMainWindowEvent } from "../bridge/contract/main-window-events.ts";
import type { UserActivityState } from "../bridge/contract/shell.ts";
import type { PlatformPowerMonitor } from "../platform/system.ts";

const USER_ACTIVITY_IDLE_SECONDS = 5 * 60;
const USER_ACTIVITY_TICK_MS = 15_000;

export interface UserActivityDeps {
  powerMonitor: Pick<PlatformPowerMonitor, "getSystemIdleState" | "on" | "removeListener">;
  sendMainWindowEvent: SendMainWindowEvent;
}

/** Tells the page whether someone is at the computer. The page's own timers would slow down behind other windows. */
export function createUserActivityRuntime({ powerMonitor, sendMainWindowEvent }: UserActivityDeps) {
  let tick: NodeJS.Timeout | undefined;
  return { getState, start, stop };

  function getState(): UserActivityState {
    // Idle, locked and unknown all count as not active.
    return { active: powerMonitor.getSystemIdleState(USER_ACTIVITY_IDLE_SECONDS) === "active" };
  }

  // Call it once before each `stop`: `tick` holds a single timer.
  function start(): void {
    powerMonitor.on("lock-screen", publish);
    powerMonitor.on("unlock-screen", publish);
    // `unref` keeps this timer from holding the process open.
    tick = setInterval(publish, USER_ACTIVITY_TICK_MS).unref();
  }

  function stop(): void {
    // Works because `start` registered this same function.
    powerMonitor.removeListener("lock-screen", publish);
    powerMonitor.removeListener("unlock-screen", publish);
    clearInterval(tick);
  }

  function publish(): void {
    sendMainWindowEvent("desktop-shell:user-activity-changed", getState());
  }
}
