/*
 * Turns method calls on a proxy into numbered requests over a socket and returns a promise for
 * each. `request` files the promise's callbacks under the id, `settle` finds them again when the
 * reply with that id arrives, and `rejectAll` fails what is left when the socket closes. `connect`
 * has to finish before the first call, or that call is rejected.
 */
import { createConnection, type Socket } from "node:net";
import { setTimeout as sleep } from "node:timers/promises";
import type { Person } from "../person/create-person.ts";
import type { Controls } from "./create-controls.ts";
import { createJsonLines, type JsonLines } from "./json-lines.ts";
import type { ControlReply, ControlRequest } from "./serve-controls.ts";

type Remote<Calls extends Record<keyof Calls, (...args: never[]) => unknown>> = {
  /**
   * `Awaited` keeps an async control such as `picture` at `Promise<string>`, not a promise in a
   * promise; a synchronous one gains a promise.
   */
  [Name in keyof Calls]: (...args: Parameters<Calls[Name]>) => Promise<Awaited<ReturnType<Calls[Name]>>>;
};

/** The controls of a run, called from another process. */
export type RemoteControls = Remote<Controls & Person>;

export interface ControlClient {
  controls: RemoteControls;
  /** Waits until the run serves its controls. Call it again after a relaunch. */
  connect(signal: AbortSignal): Promise<void>;
  close(): void;
}

export function createControlClient(path: string): ControlClient {
  // Calls sent but not answered, by id. Replies may come in another order, as the server doesn't
  // finish one request before it starts the next.
  const waiting = new Map<number, { resolve(result: unknown): void; reject(error: Error): void }>();
  let connection: { socket: Socket; lines: JsonLines } | null = null;
  let lastId = 0;

  return {
    controls: new Proxy({} as RemoteControls, {
      get: (_target, call: string) =>
        // Without this, `await` would take the controls for a promise.
        call === "then" ? undefined : (...args: unknown[]) => request(call, args),
    }),
    async connect(signal) {
      for (;;) {
        const socket = await tryConnect(path);
        if (socket) {
          connection = { socket, lines: createJsonLines(socket, settle) };
          socket.once("close", rejectAll);
          return;
        }
        // Rejects when the signal aborts, which is what ends the loop if nobody ever listens at
        // the path.
        await sleep(20, undefined, { signal });
      }
    },
    close: () => connection?.socket.destroy(),
  };

  function request(call: string, args: unknown[]): Promise<unknown> {
    return new Promise((resolve, reject) => {
      if (!connection?.socket.writable) {
        reject(new Error("The client is not running."));
        return;
      }
      const message: ControlRequest = { id: ++lastId, call, args };
      waiting.set(message.id, { resolve, reject });
      connection.lines.send(message);
    });
  }

  function settle(message: unknown): void {
    const reply = message as ControlReply;
    const call = waiting.get(reply.id);
    waiting.delete(reply.id);
    if ("error" in reply) call?.reject(new Error(reply.error));
    else call?.resolve(reply.result);
  }

  // Without this, callers would wait forever for replies that a closed socket can't bring.
  function rejectAll(): void {
    for (const call of waiting.values()) call.reject(new Error("The client ended before it answered."));
    waiting.clear();
  }
}

async function tryConnect(path: string): Promise<Socket | null> {
  const socket = createConnection(path);
  const { promise, resolve } = Promise.withResolvers<Socket | null>();
  // A refused or missing socket gives null, so `connect` tries again and doesn't fail.
  socket.once("connect", () => resolve(socket)).once("error", () => resolve(null));
  return promise;
}
