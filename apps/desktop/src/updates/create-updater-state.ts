import { errorMessage } from "@orvane/forgebay-core/describe-error";
import {
  assertUpdaterListener,
  type DesktopUpdaterListener,
  type DesktopUpdaterState,
  UNAVAILABLE_UPDATER_STATE,
} from "./desktop-updater.ts";
import { LOG_TAG } from "./log-tag.ts";

/** The state of an updater that can update its client. Each change is logged, then passed to the listeners in order. */
export function createUpdaterState(chooseLogFields: (state: DesktopUpdaterState) => Record<string, unknown>) {
  const listeners = new Set<DesktopUpdaterListener>();
  let state: DesktopUpdaterState = { ...UNAVAILABLE_UPDATER_STATE, isSupported: true, phase: "idle" };

  return {
    getState: () => state,
    publish,
    subscribe(listener: DesktopUpdaterListener) {
      assertUpdaterListener(listener);
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };

  function publish(change: Partial<DesktopUpdaterState>): void {
    state = { ...state, ...change };
    console.info(LOG_TAG, "desktop updater publish state", chooseLogFields(state));
    for (const listener of listeners) {
      try {
        listener(state);
      } catch (error) {
        // A listener that fails must not stop the update: the new version may have a fix for it.
        console.error(LOG_TAG, "desktop updater listener failed", { error: errorMessage(error) });
      }
    }
  }
}
