/*
 * Turns a contract's table of channels into an object of callable methods. The mapped type and the
 * `switch` at run time follow the same four kinds and must change together: requests give a
 * promise, messages nothing, questions a synchronous answer, events a way to unsubscribe. Nested
 * groups are converted recursively.
 */
import type { Channel, PageEvent, PageMessage, PageQuestion, PageRequest } from "../contract/channel.ts";
import { isListener, neverSubscribed, tell, type Unsubscribe } from "./listeners.ts";

/** The part of Electron's `ipcRenderer` that page objects use. */
export interface PageIpc {
  invoke(channel: string, ...args: unknown[]): Promise<unknown>;
  send(channel: string, ...args: unknown[]): void;
  sendSync(channel: string): unknown;
  on(channel: string, listener: EventListener): unknown;
  removeListener(channel: string, listener: EventListener): unknown;
}

type EventListener = (event: unknown, payload: unknown) => void;

export type PageObject<Members> = {
  /**
   * Channels are objects too, so the test for a plain group comes after the four kinds.
   */
  [Name in keyof Members]: Members[Name] extends PageRequest<infer Signature>
    ? (...args: Parameters<Signature>) => Promise<Awaited<ReturnType<Signature>>>
    : Members[Name] extends PageMessage<infer Signature>
      ? (...args: Parameters<Signature>) => void
      : Members[Name] extends PageQuestion<infer Answer>
        ? () => Answer
        : Members[Name] extends PageEvent<string, infer Heard>
          ? (listener: (...heard: Heard) => void) => Unsubscribe
          : Members[Name] extends object
            ? PageObject<Members[Name]>
            : Members[Name];
};

/** Makes the object that a page uses: a method for each channel, an object for each group, constants as they are. */
export function pageObject<Members extends object>(members: Members, ipc: PageIpc): PageObject<Members> {
  const entries = Object.entries(members).map(([name, member]) => {
    if (typeof member !== "object") return [name, member];
    return [name, isChannel(member) ? method(member, ipc) : pageObject(member, ipc)];
  });
  return Object.fromEntries(entries);
}

function isChannel(member: Channel | object): member is Channel {
  // Asks for both keys, so a group may have a member called `kind` or `channel`, but not both.
  return "kind" in member && "channel" in member;
}

function method(channel: Channel, ipc: PageIpc): unknown {
  switch (channel.kind) {
    case "request":
      // Cuts surplus arguments: with `takes` 1, a call with (a, b) sends a alone. Missing ones are
      // filled with undefined by `exactly` on the other side.
      return (...args: unknown[]) => ipc.invoke(channel.channel, ...args.slice(0, channel.takes));
    case "message":
      return (...args: unknown[]) => ipc.send(channel.channel, ...args.slice(0, channel.takes));
    case "question":
      return () => channel.read(ipc.sendSync(channel.channel));
    case "event":
      return (listener: unknown) => subscribe(channel, listener, ipc);
  }
}

function subscribe(event: PageEvent, listener: unknown, ipc: PageIpc): Unsubscribe {
  if (!isListener(listener)) return neverSubscribed;
  const hear = (_event: unknown, payload: unknown) => {
    const heard = event.read(payload);
    // `read` gives an argument list or nothing. An empty list is truthy, so an event without
    // arguments still calls the listener.
    if (heard) tell(listener, ...heard);
  };
  ipc.on(event.channel, hear);
  return () => {
    // Removal goes by identity, so it needs this very `hear`. A listener subscribed twice has two,
    // and each is removed separately.
    ipc.removeListener(event.channel, hear);
  };
}
