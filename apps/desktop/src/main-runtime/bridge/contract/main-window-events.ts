/*
 * Derives one map from event channel to payload type out of the bridge's channel tables, and from
 * it the signature for sending such events. An event added to a listed table joins the map by
 * itself, while a new table has to be added to the intersection.
 */
import type { authChannels } from "./auth.ts";
import type { PageEvent } from "./channel.ts";
import type { codexTerminalChannels } from "./codex-terminal.ts";
import type { computerAccessChannels } from "./computer-access.ts";
import type { embeddedIdeChannels } from "./embedded-ide.ts";
import type { forgebayChannels } from "./forgebay.ts";
import type { localPrepEvents } from "./init.ts";
import type { onboardingChannels } from "./onboarding.ts";
import type { terminalSettingsChannels } from "./settings.ts";
import type { shellChannels, shellExchanges } from "./shell.ts";
import type { updaterChannels } from "./updater.ts";

/**
 * The `as` clause replaces each member's name with its channel string. Members that are not a
 * `PageEvent` become `never` and drop out.
 */
type EventsOf<Channels> = {
  [Name in keyof Channels as Channels[Name] extends PageEvent<infer Channel>
    ? Channel
    : never]: Channels[Name] extends PageEvent<string, unknown[], infer Payload> ? Payload : never;
};

/** Every event that components send to the web application, with its payload. */
export type MainWindowEvents = EventsOf<typeof authChannels> &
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

/**
 * An event whose payload is exactly `undefined` is sent with its channel name alone.
 */
type Payload<Name extends keyof MainWindowEvents> = MainWindowEvents[Name];

/** How a component sends one of them. */
export type SendMainWindowEvent = <Name extends keyof MainWindowEvents>(
  channel: Name,
  ...payload: Payload<Name> extends undefined ? [] : [payload: Payload<Name>]
) => void;
