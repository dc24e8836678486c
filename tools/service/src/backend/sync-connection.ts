import { convexToJson, type JSONValue, jsonToConvex, type Value } from "convex/values";
import type { WebSocket } from "ws";
import { parseMessage } from "../parse-message.ts";
import type { FunctionArguments, FunctionKind } from "./backend-function.ts";

/** The part of the backend that a connection uses. `token` is the access token that the client sent last. */
export interface SyncBackend {
  verify(token: string): boolean;
  run(call: { kind: FunctionKind; name: string; args: FunctionArguments; token: string | null }): unknown;
  watch(listener: () => void): () => void;
  /** Grows with every call. */
  timestamp(): bigint;
  /** The answers to mutations, by session and request: after a reconnect, clients repeat those that got no answer. */
  answered: Map<string, Promise<object>>;
}

/** What `run` returns for a query that is kept waiting. */
export const NO_ANSWER = Symbol("no answer");

interface LiveQuery {
  name: string;
  args: FunctionArguments;
  sent: string | null;
}

interface ClientMessage {
  type: "Connect" | "Authenticate" | "ModifyQuerySet" | "Mutation" | "Action" | "Event";
  sessionId: string;
  baseVersion: number;
  newVersion: number;
  tokenType: "None" | "User" | "Admin";
  value: string;
  requestId: number;
  udfPath: string;
  args: JSONValue[];
  modifications: { type: "Add" | "Remove"; queryId: number; udfPath: string; args: JSONValue[] }[];
}

const PING_MS = 15_000;

/** The server's end of one connection of the `convex` client library. */
export function serveSyncConnection(socket: WebSocket, backend: SyncBackend): void {
  const queries = new Map<number, LiveQuery>();
  let version = { querySet: 0, identity: 0, ts: encodeTimestamp(0n) };
  let token: string | null = null;
  let session = "";
  let refreshScheduled = false;

  const ping = setInterval(() => send({ type: "Ping" }), PING_MS);
  const stopWatching = backend.watch(() => {
    if (refreshScheduled) return;
    refreshScheduled = true;
    setImmediate(() => {
      refreshScheduled = false;
      transition({}, { evenIfUnchanged: false });
    });
  });
  socket.on("close", () => {
    clearInterval(ping);
    stopWatching();
  });
  socket.on("error", () => socket.terminate());
  socket.on("message", (data) => {
    const message = parseMessage(data) as ClientMessage | null;
    if (message) receive(message);
    else socket.close(1003);
  });

  function receive(message: ClientMessage): void {
    switch (message.type) {
      case "Connect":
        session = message.sessionId;
        return;
      case "Authenticate":
        if (message.tokenType !== "None" && !backend.verify(message.value)) {
          send({
            type: "AuthError",
            error: "Could not verify token",
            baseVersion: message.baseVersion,
            authUpdateAttempted: true,
          });
          return;
        }
        token = message.tokenType === "None" ? null : message.value;
        transition({ identity: message.baseVersion + 1 });
        return;
      case "ModifyQuerySet":
        modifyQuerySet(message);
        return;
      case "Mutation":
      case "Action":
        void answerCall(message);
    }
  }

  function modifyQuerySet({ newVersion, modifications }: ClientMessage): void {
    const removed: number[] = [];
    for (const { type, queryId, udfPath, args } of modifications) {
      if (type === "Add") queries.set(queryId, { name: udfPath, args: readArguments(args), sent: null });
      else if (queries.delete(queryId)) removed.push(queryId);
    }
    transition({ querySet: newVersion }, { removed });
  }

  async function answerCall(message: ClientMessage): Promise<void> {
    if (refusesToken()) return;
    const key = `${session}:${message.requestId}`;
    let answer = message.type === "Mutation" ? backend.answered.get(key) : undefined;
    if (!answer) {
      answer = runCall(message);
      if (message.type === "Mutation") backend.answered.set(key, answer);
    }
    send(await answer);
    // To the client, a mutation is done only after the next update of its queries.
    if (message.type === "Mutation") transition({});
  }

  async function runCall({ type, requestId, udfPath, args }: ClientMessage): Promise<object> {
    const head = { type: `${type}Response`, requestId, logLines: [] };
    const kind = type === "Mutation" ? "mutation" : "action";
    try {
      const result = toJson(await backend.run({ kind, name: udfPath, args: readArguments(args), token }));
      return { ...head, success: true, result, ts: encodeTimestamp(backend.timestamp()) };
    } catch (error) {
      const { errorMessage, errorData } = describeError(error);
      return { ...head, success: false, result: errorMessage, errorData };
    }
  }

  /** Refuses an expired token. The client then gets itself a new one, reconnects and asks again. */
  function refusesToken(): boolean {
    if (token === null || backend.verify(token)) return false;
    send({ type: "AuthError", error: "Token expired", baseVersion: version.identity, authUpdateAttempted: false });
    return true;
  }

  /** Moves the client to the present state; tells it only what changed. */
  function transition(
    to: { querySet?: number; identity?: number },
    { removed = [], evenIfUnchanged = true }: { removed?: number[]; evenIfUnchanged?: boolean } = {},
  ): void {
    // With an expired token, the queries would answer as if nobody were signed in.
    if (refusesToken()) return;
    const modifications: object[] = removed.map((queryId) => ({ type: "QueryRemoved", queryId }));
    for (const [queryId, query] of queries) {
      const outcome = runQuery(query);
      const text = JSON.stringify(outcome);
      if (outcome === null || text === query.sent) continue;
      query.sent = text;
      modifications.push({ queryId, logLines: [], journal: null, ...outcome });
    }
    if (modifications.length === 0 && !evenIfUnchanged) return;
    const startVersion = version;
    version = { ...version, ...to, ts: encodeTimestamp(backend.timestamp()) };
    send({ type: "Transition", startVersion, endVersion: version, modifications });
  }

  function runQuery({ name, args }: LiveQuery): object | null {
    try {
      const value = backend.run({ kind: "query", name, args, token });
      return value === NO_ANSWER ? null : { type: "QueryUpdated", value: toJson(value) };
    } catch (error) {
      return { type: "QueryFailed", ...describeError(error) };
    }
  }

  function send(message: object): void {
    if (socket.readyState === socket.OPEN) socket.send(JSON.stringify(message));
  }
}

function readArguments(args: JSONValue[]): FunctionArguments {
  return (jsonToConvex(args[0] ?? {}) ?? {}) as FunctionArguments;
}

function toJson(value: unknown): JSONValue {
  return convexToJson((value ?? null) as Value);
}

function describeError(error: unknown): { errorMessage: string; errorData?: JSONValue } {
  const errorMessage = error instanceof Error ? error.message : String(error);
  const data = error instanceof Error && "data" in error ? error.data : undefined;
  return data === undefined ? { errorMessage } : { errorMessage, errorData: toJson(data) };
}

function encodeTimestamp(value: bigint): string {
  const bytes = Buffer.alloc(8);
  bytes.writeBigUInt64LE(value);
  return bytes.toString("base64");
}
