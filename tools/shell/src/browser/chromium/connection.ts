import type { Readable, Writable } from "node:stream";
import type { Answer, EventName, Method, Parameters, Payload } from "./protocol.ts";

/** Commands and events of one attached page, or of the browser itself. */
export interface ProtocolSession {
  /** Commands arrive in the order of the calls. */
  send<M extends Method>(method: M, parameters?: Parameters<M>): Promise<Answer<M>>;
  on<E extends EventName>(event: E, listener: (payload: Payload<E>) => void): void;
}

export interface ProtocolConnection extends ProtocolSession {
  session(sessionId: string): ProtocolSession;
  /** Drops what is known of a session that has ended; its unanswered commands fail. */
  forget(sessionId: string): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string };
}

interface Call {
  method: string;
  sessionId: string;
  resolve(result: never): void;
  reject(error: Error): void;
}

const BROWSER = "";

/** Events that come by the hundred, some with a whole source map or a socket's data, and that nobody reads. */
const UNREAD = /^\{"method":"(?:Debugger\.scriptParsed|Network\.)/;

/** Speaks Chromium's debugging protocol: JSON texts, each ended by a zero byte. */
export function connect(input: Writable, output: Readable): ProtocolConnection {
  const calls = new Map<number, Call>();
  const listeners = new Map<string, Map<string, ((payload: never) => void)[]>>();
  let lastId = 0;
  let open = true;
  let parts: Buffer[] = [];

  output.on("data", (chunk: Buffer) => {
    let start = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, start)) {
      parts.push(chunk.subarray(start, end));
      const text = Buffer.concat(parts).toString("utf8");
      parts = [];
      start = end + 1;
      if (!UNREAD.test(text)) receive(JSON.parse(text));
    }
    if (start < chunk.length) parts.push(chunk.subarray(start));
  });
  output.on("close", () => {
    open = false;
    failCalls(() => true);
  });
  // The pipe breaks when Chromium ends. The listener for "close" above then fails all waiting calls.
  input.on("error", () => {});

  return { ...createSession(BROWSER), session: createSession, forget };

  function createSession(sessionId: string): ProtocolSession {
    return {
      send: (method, parameters) =>
        new Promise((resolve, reject) => {
          if (!open) return reject(new Error(`${method}: Chromium has ended.`));
          calls.set(++lastId, { method, sessionId, resolve, reject });
          const target = sessionId === BROWSER ? {} : { sessionId };
          input.write(`${JSON.stringify({ id: lastId, method, params: parameters ?? {}, ...target })}\0`);
        }),
      on: (event, listener) => {
        const events = listeners.get(sessionId) ?? new Map<string, ((payload: never) => void)[]>();
        listeners.set(sessionId, events);
        events.set(event, [...(events.get(event) ?? []), listener as (payload: never) => void]);
      },
    };
  }

  function receive(message: Message): void {
    const call = message.id === undefined ? undefined : calls.get(message.id);
    if (message.id !== undefined) calls.delete(message.id);
    if (message.error) call?.reject(new Error(`${call.method}: ${message.error.message}`));
    else if (call) call.resolve(message.result as never);
    else if (message.method) {
      for (const listener of listeners.get(message.sessionId ?? BROWSER)?.get(message.method) ?? []) {
        try {
          listener(message.params as never);
        } catch (error) {
          // The next messages still have to be handled. The error becomes an uncaught exception.
          process.nextTick(() => {
            throw error;
          });
        }
      }
    }
  }

  function forget(sessionId: string): void {
    listeners.delete(sessionId);
    failCalls((call) => call.sessionId === sessionId);
  }

  function failCalls(concerned: (call: Call) => boolean): void {
    for (const [id, call] of calls) {
      if (!concerned(call)) continue;
      calls.delete(id);
      call.reject(new PageEndedError(`${call.method}: the page or Chromium has ended.`));
    }
  }
}

/** The error of a command that was still unanswered when its page or Chromium ended. */
export class PageEndedError extends Error {}
