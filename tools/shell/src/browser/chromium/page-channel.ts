import { debuglog } from "node:util";
import type { ProtocolSession } from "./connection.ts";
import type { PageTarget } from "./page-targets.ts";
import type { Method, Parameters } from "./protocol.ts";

/** Commands for a page that Chromium may still have to open: until then they wait, in their order. */
export interface PageChannel extends ProtocolSession {
  /** Sends a command whose failure has no consequence, since the page may be gone at any moment. */
  post<M extends Method>(method: M, parameters?: Parameters<M>): void;
}

// NODE_DEBUG=orvane-shell shows what went wrong with a posted command.
const debug = debuglog("orvane-shell");

export function createPageChannel(target: Promise<Pick<PageTarget, "session">>): PageChannel {
  const channel: PageChannel = {
    send: async (method, parameters) => (await target).session.send(method, parameters),
    on: (event, listener) =>
      void target.then(
        ({ session }) => session.on(event, listener),
        () => {},
      ),
    post: (method, parameters) => void channel.send(method, parameters).catch((error) => debug("%s", error)),
  };
  return channel;
}
