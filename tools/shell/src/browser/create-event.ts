import type { PlatformEvent } from "../../../../apps/desktop/src/platform/events.ts";
import { createCancellableEvent } from "../cancellable-event.ts";

/** A cancellable event with the fields that its kind brings. */
export function createEvent<Fields extends object>(fields?: Fields): PlatformEvent & Fields {
  return Object.assign(createCancellableEvent(), fields) as PlatformEvent & Fields;
}
