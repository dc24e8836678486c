import type { DesktopPageObjects } from "./client.ts";
import { findClientObjects } from "./client-objects.ts";

/** The events that a subscription has reported so far. */
export interface ClientEvents {
  /** The subscription's name, such as "desktopCodexTerminal.subscribe". */
  source: string;
  count: number;
  /** Newest first. If the latest payload comes again, only its time changes. */
  latest: { id: number; at: number; payload: unknown[] }[];
}

type Subscription = {
  [Name in keyof DesktopPageObjects]-?: `${Name}.${keyof NonNullable<DesktopPageObjects[Name]> & string}`;
}[keyof DesktopPageObjects];

/** Subscriptions that only a person starts: they change what the client does, need arguments or send megabytes. */
const ON_REQUEST = new Set<string>([
  "desktopShell.subscribeBeforeCloseFlushRequest",
  "desktopShell.subscribeSettingsRequested",
  "desktopInit.subscribeProgress",
  "desktopInit.subscribeLocalPrepSnapshot",
  "desktopCodexTerminal.subscribe",
] satisfies Subscription[]);
const KEPT = 20;

/** Collects what the client reports to the page, with an entry for each subscription, the latest first. */
export function followClientEvents(onChange: () => void): {
  events: ClientEvents[];
  listener(source: string): (...payload: unknown[]) => void;
} {
  const events: ClientEvents[] = [];
  let lastId = 0;
  const listener =
    (source: string) =>
    (...payload: unknown[]) => {
      const index = events.findIndex((entry) => entry.source === source);
      const [entry = { source, count: 0, latest: [] }] = index < 0 ? [] : events.splice(index, 1);
      entry.count++;
      if (JSON.stringify(entry.latest[0]?.payload) === JSON.stringify(payload)) entry.latest.shift();
      entry.latest = [{ id: ++lastId, at: Date.now(), payload }, ...entry.latest].slice(0, KEPT);
      events.unshift(entry);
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
