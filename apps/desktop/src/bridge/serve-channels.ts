import type { IpcInvokeEvent, PlatformIpcScope } from "../platform/web-contents.ts";
import type { Channel, PageMessage, PageQuestion, PageRequest } from "./contract/channel.ts";
import { LOG_TAG } from "./log-tag.ts";
import type { SenderCheck } from "./sender.ts";

/** The arguments as they arrive: a page may send anything, whatever the contract says. */
type Unchecked<Arguments> = { [Index in keyof Arguments]-?: unknown };
type Result<Answer> = Answer | Promise<Awaited<Answer>>;

/** One function for each channel that the main process serves. The event comes after the page's arguments. */
export type Handlers<Channels> = {
  [Name in keyof Channels as Channels[Name] extends PageRequest | PageMessage | PageQuestion
    ? Name
    : never]: Channels[Name] extends PageRequest<infer Signature>
    ? (...args: [...Unchecked<Parameters<Signature>>, event: IpcInvokeEvent]) => Result<ReturnType<Signature>>
    : Channels[Name] extends PageMessage<infer Signature>
      ? (...args: [...Unchecked<Parameters<Signature>>, event: IpcInvokeEvent]) => void
      : Channels[Name] extends PageQuestion<infer Answer>
        ? (event: IpcInvokeEvent) => Answer
        : never;
};

export interface ServeOptions<Channels> {
  /** Channels that are open to more pages than the web application, each with the check of its sender. */
  alsoFor?: Partial<Record<keyof Channels, (event: IpcInvokeEvent) => boolean>>;
  /** The error message of a refused request. */
  refusal?: string;
}

export type ServeChannels = <Channels extends Record<string, Channel>>(
  channels: Channels,
  handlers: Handlers<Channels>,
  options?: ServeOptions<Channels>,
) => void;

/** For channels whose handler checks the sender itself. */
export const anyone = () => true;

export interface ChannelServerDeps {
  ipcMain: Pick<PlatformIpcScope, "handle" | "on">;
  senders: Pick<SenderCheck, "isWebApplication">;
}

/**
 * Registers handlers for the channels of a contract. Requests and messages reach them only from the web application,
 * unless `alsoFor` lets in others. Questions are synchronous: they reach their handlers from every page, since a page
 * stands still until it has the answer. Those handlers must give nothing away.
 */
export function createChannelServer({ ipcMain, senders }: ChannelServerDeps): ServeChannels {
  return function serveChannels(channels, handlers, { alsoFor = {}, refusal = "Desktop request denied." } = {}) {
    for (const [name, channel] of Object.entries(channels)) {
      if (channel.kind === "event") continue;
      const handler = (handlers as Record<string, (...args: unknown[]) => unknown>)[name]!;
      const isInvited = (alsoFor as Record<string, ((event: IpcInvokeEvent) => boolean) | undefined>)[name];
      const isWelcome = (event: IpcInvokeEvent) => senders.isWebApplication(event) || isInvited?.(event) === true;
      serve(channel, handler, isWelcome, refusal);
    }
  };

  function serve(
    channel: Exclude<Channel, { kind: "event" }>,
    handler: (...args: unknown[]) => unknown,
    isWelcome: (event: IpcInvokeEvent) => boolean,
    refusal: string,
  ): void {
    if (channel.kind === "request") {
      ipcMain.handle(channel.channel, async (event, ...args) => {
        if (!isWelcome(event)) throw new Error(refusal);
        return await handler(...exactly(channel.takes, args), event);
      });
      return;
    }
    ipcMain.on(channel.channel, (event, ...args) => {
      // Catches errors here: they would reach no page, and would end the process or leave a page waiting for ever.
      try {
        if (channel.kind === "question") event.returnValue = handler(event) ?? null;
        else if (isWelcome(event)) handler(...exactly(channel.takes, args), event);
      } catch (error) {
        console.error(LOG_TAG, "bridge handler failed", { channel: channel.channel, error });
        if (channel.kind === "question") event.returnValue = null;
      }
    });
  }
}

function exactly(count: number, args: unknown[]): unknown[] {
  return Array.from({ length: count }, (_, index) => args[index]);
}
