/*
 * Makes a platform event that reports `defaultPrevented` as true for good once `preventDefault()`
 * has run.
 */
import type { PlatformEvent } from "../../../apps/desktop/src/platform/events.ts";

export function createCancellableEvent(): PlatformEvent {
  let defaultPrevented = false;
  return {
    preventDefault() {
      defaultPrevented = true;
    },
    get defaultPrevented() {
      return defaultPrevented;
    },
  };
}
