/** Fakes that several tests share. */
import type { DesktopAuthStorage } from "../sign-in/auth-storage.ts";
import type { BackendConnection, BackendConnectionOptions, ConnectionState } from "./backend-connection.ts";

/**
 * Only the middle part carries data, as base64url JSON; the head and signature are plain words, so
 * the token suits code that reads claims without verifying them. `exp` is in seconds: 90000 ms
 * becomes 90. Without `expiresAtMs` the claim is left out.
 */
export function fakeAccessToken(subject: string, expiresAtMs?: number): string {
  const claims = { sub: subject, ...(expiresAtMs !== undefined && { exp: expiresAtMs / 1000 }) };
  return `head.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.signature`;
}

/**
 * `stored` is the live map behind the storage, so a test can inspect or change entries directly,
 * bypassing the check in `setItems`.
 */
export function fakeAuthStorage(entries: Record<string, string> = {}) {
  const stored = new Map(Object.entries(entries));
  const storage: Pick<DesktopAuthStorage, "getItem" | "setItems"> = {
    getItem: async (key) => stored.get(key) ?? null,
    async setItems(changes, expected = {}) {
      // Compares every expected entry before the first change, so a mismatch leaves the map
      // untouched.
      if (Object.entries(expected).some(([key, value]) => stored.get(key) !== value)) return false;
      for (const [key, value] of Object.entries(changes)) {
        if (value === null) stored.delete(key);
        else stored.set(key, value);
      }
      return true;
    },
  };
  return { storage, stored };
}

type Answer = (args: object) => unknown;

interface FakeConnection extends BackendConnection {
  options: BackendConnectionOptions;
  queries: { name: string; args: object; send(value: unknown): void; fail(error: Error): void }[];
  stateListeners: ((state: ConnectionState) => void)[];
}

/** Backend connections that record what they are asked and answer as the test says. */
export function fakeBackend(answers: Record<string, Answer> = {}) {
  const connections: FakeConnection[] = [];
  const events: string[] = [];

  function connect(options: BackendConnectionOptions): BackendConnection {
    // Ids count from 1 in the order of connecting and prefix each event, so the one shared log
    // shows the order across connections.
    const id = connections.length + 1;
    const queries: FakeConnection["queries"] = [];
    const stateListeners: FakeConnection["stateListeners"] = [];
    const connection: FakeConnection = {
      ...{ options, queries, stateListeners },
      async call(kind, name, args) {
        events.push(`${id}: ${kind} ${name}`);
        // A name without an answer gives null. An answer that throws rejects the call, as the
        // method is async.
        return answers[name]?.(args) ?? null;
      },
      watchQuery(name, args, send, fail) {
        events.push(`${id}: watch ${name}`);
        // Nothing is sent by itself: the test calls `send` or `fail` on this entry, which stays
        // listed after the watch ends.
        queries.push({ name, args, send, fail });
        return { end: () => events.push(`${id}: end ${name}`), read: () => undefined };
      },
      watchState(onChange) {
        stateListeners.push(onChange);
        return { end: () => events.push(`${id}: end state`), read: connection.readState };
      },
      readState: () => ({ connectionCount: id }) as ConnectionState,
      async close() {
        events.push(`${id}: close`);
      },
    };
    connections.push(connection);
    return connection;
  }

  return { connect, connections, events };
}
