import type { PlatformEvent } from "../../../../apps/desktop/src/platform/events.ts";

/** An event as listeners get it, with the fields that its kind brings. */
export function createEvent<Fields extends object>(fields?: Fields): PlatformEvent & Fields {
  let prevented = false;
  const event = {
    preventDefault: () => {
      prevented = true;
    },
  };
  Object.defineProperty(event, "defaultPrevented", { get: () => prevented, enumerable: true });
  return Object.assign(event, fields) as PlatformEvent & Fields;
}
