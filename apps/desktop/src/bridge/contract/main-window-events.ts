/*
 * Derives the types of the events sent to the main window and the settings window from the channel
 * tables. `EventsOf` turns a table into a map from channel to payload, and `AsSent` turns such a
 * map into a union of argument tuples. A new event in a listed table is covered at once, but a new
 * table must be added to the intersection by hand.
 */
import type { authChannels } from "./auth.ts";
import type { PageEvent } from "./channel.ts";
import type { codexTerminalChannels } from "./codex-terminal.ts";
import type { computerAccessChannels } from "./computer-access.ts";
import type { embeddedIdeChannels } from "./embedded-ide.ts";
import type { forgebayChannels } from "./forgebay.ts";
import type { localPrepEvents } from "./init.ts";
import type { onboardingChannels } from "./onboarding.ts";
import type { settingsChannels, terminalSettingsChannels } from "./settings.ts";
import type { shellChannels, shellExchanges } from "./shell.ts";
import type { updaterChannels } from "./updater.ts";

/**
 * Renames each key from the method to its channel. Entries that aren't a `PageEvent` get the key
 * `never`, which drops them from the map.
 */
type EventsOf<Channels> = {
  [Name in keyof Channels as Channels[Name] extends PageEvent<infer Channel>
    ? Channel
    : never]: Channels[Name] extends PageEvent<string, unknown[], infer Payload> ? Payload : never;
};

/** The payload of every event that components send to the web application, by its channel. */
type MainWindowEvents = EventsOf<typeof authChannels> &
  EventsOf<typeof codexTerminalChannels> &
  EventsOf<typeof computerAccessChannels> &
  EventsOf<typeof embeddedIdeChannels> &
  EventsOf<typeof forgebayChannels> &
  EventsOf<typeof localPrepEvents> &
  EventsOf<typeof onboardingChannels> &
  EventsOf<typeof shellChannels> &
  EventsOf<typeof shellExchanges> &
  EventsOf<typeof terminalSettingsChannels> &
  EventsOf<typeof updaterChannels>;

/** An event as it is sent: its channel and, where it has one, its payload. */
type AsSent<Events> = {
  /**
   * The tuple brackets keep the condition from distributing over a union, so a payload of `X |
   * undefined` keeps its payload slot.
   */
  [Channel in keyof Events]: [Events[Channel]] extends [undefined]
    ? [channel: Channel]
    : [channel: Channel, payload: Events[Channel]];
}[keyof Events];

export type MainWindowEvent = AsSent<MainWindowEvents>;
export type SettingsWindowEvent = AsSent<EventsOf<typeof settingsChannels>>;

export type SendMainWindowEvent = (...event: MainWindowEvent) => void;
