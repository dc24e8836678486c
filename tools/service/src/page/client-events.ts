import { findClientObjects } from "./client-objects.ts";

export interface ClientEvent {
  id: number;
  at: number;
  source: string;
  payload: unknown[];
}

/** Subscriptions that change what the client does, or that need arguments: a person starts them. */
const ON_REQUEST = new Set([
  "desktopShell.subscribeBeforeCloseFlushRequest",
  "desktopShell.subscribeSettingsRequested",
  "desktopInit.subscribeProgress",
]);
const KEPT = 200;

/** Collects what the client tells the page, newest first. */
export function followClientEvents(onChange: () => void): {
  events: ClientEvent[];
  listener(source: string): (...payload: unknown[]) => void;
} {
  const events: ClientEvent[] = [];
  let lastId = 0;
  const listener =
    (source: string) =>
    (...payload: unknown[]) => {
      events.unshift({ id: ++lastId, at: Date.now(), source, payload });
      events.length = Math.min(events.length, KEPT);
      onChange();
    };
  for (const object of findClientObjects()) {
    for (const { name, isSubscription, call } of object.methods) {
      const source = `${object.name}.${name}`;
      if (isSubscription && !ON_REQUEST.has(source)) call(listener(source));
    }
  }
  return { events, listener };
}
