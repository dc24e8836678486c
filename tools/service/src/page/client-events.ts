import type { DesktopPageObjects } from "./client.ts";
import { findClientObjects } from "./client-objects.ts";

/** What a subscription has told so far. */
export interface ClientEvents {
  /** The subscription's full path. */
  source: string;
  count: number;
  /** Newest first; the same news again only changes its time. */
  latest: { id: number; at: number; payload: unknown[] }[];
}

type Subscription = {
  [Name in keyof DesktopPageObjects]-?: `${Name}.${keyof NonNullable<DesktopPageObjects[Name]> & string}`;
}[keyof DesktopPageObjects];

/** Subscriptions that change what the client does, need arguments or tell megabytes: a person starts them. */
const ON_REQUEST = new Set<string>([
  "desktopShell.subscribeBeforeCloseFlushRequest",
  "desktopShell.subscribeSettingsRequested",
  "desktopInit.subscribeProgress",
  "desktopInit.subscribeLocalPrepSnapshot",
  "desktopCodexTerminal.subscribe",
] satisfies Subscription[]);
const KEPT = 20;

/** Collects what the client tells the page, one entry for each subscription; the one that told last comes first. */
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
