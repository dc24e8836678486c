import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { delay } from "@orvane/forgebay-core/time-limit";
import { readTokenSubject } from "./access-token.ts";
import type { BackendConnection, BackendConnectionOptions } from "./backend-connection.ts";
import { LOG_TAG } from "./log-tag.ts";

export const AUTH_MISSING_MESSAGE = "Desktop control plane auth is missing.";

const SHORTEST_PAUSE_MS = 1_000;
const LONGEST_PAUSE_MS = 60_000;

export interface AccountConnection {
  /** Runs an operation on the connection of the signed-in account, making or replacing it first when needed. */
  use<Result>(operation: (connection: BackendConnection) => Result): Promise<Awaited<Result>>;
  /** The connection as it is, even a lost one. Null before the first use and after `close`. */
  readonly current: BackendConnection | null;
  close(): Promise<void>;
}

interface Session {
  url: string;
  namespace: string;
  subject: string | null;
}

interface Entry {
  session: Session;
  connection: BackendConnection;
  /** The backend has given up on the connection or no longer takes the session's tokens there. */
  isLost: boolean;
  /** The number of the latest use that found this session signed in. */
  lastUse: number;
  madeAt: number;
}

/**
 * Keeps one backend connection, for the signed-in session. Another account is noticed only at the next use, but a
 * failed connection is also replaced while nothing uses it.
 */
export function createAccountConnection(deps: {
  connect(options: BackendConnectionOptions): BackendConnection;
  loadToken(namespace: string, refusedToken?: string | null): Promise<string | null>;
  /** Called once the new connection is made, before the old one is closed. */
  onReplaced(connection: BackendConnection): void;
  resolveActiveAuthNamespace(): Promise<string>;
  resolveUrl(): string;
}): AccountConnection {
  const { connect, loadToken, onReplaced, resolveActiveAuthNamespace, resolveUrl } = deps;
  let entry: Entry | null = null;
  let uses = 0;
  /** How long to wait before replacing a failed connection. Grows while one connection after the other fails. */
  let pauseMs = SHORTEST_PAUSE_MS;

  return {
    use,
    get current() {
      return entry?.connection ?? null;
    },
    async close() {
      const last = entry;
      entry = null;
      await last?.connection.close();
    },
  };

  async function use<Result>(operation: (connection: BackendConnection) => Result): Promise<Awaited<Result>> {
    await followAccount();
    // Read after the wait: another use may have replaced the connection, or `close` may have ended it.
    return entry ? await operation(entry.connection) : use(operation);
  }

  /**
   * Makes sure that the connection belongs to the session that is signed in now. If `failed` is given, replaces only
   * that connection.
   */
  async function followAccount(failed?: Entry): Promise<void> {
    const use = ++uses;
    const namespace = await resolveActiveAuthNamespace();
    const token = await loadToken(namespace);
    if (!token) throw new Error(AUTH_MISSING_MESSAGE);
    if (failed && entry !== failed) return;
    const session: Session = { url: resolveUrl(), namespace, subject: readTokenSubject(token) };

    if (entry && !entry.isLost && isSameSession(entry.session, session)) {
      entry.lastUse = Math.max(entry.lastUse, use);
      return;
    }
    // A slow use must not bring back the old account after a later use has found the new one.
    if (entry && entry.lastUse > use) return followAccount(failed);

    const previous = entry;
    entry = connectSession(session, use);
    onReplaced(entry.connection);
    // Not awaited: a connection that has died silently takes half a minute to close.
    void previous?.connection.close();
  }

  /** Replaces a failed connection without waiting for the next use: live subscriptions would get nothing until then. */
  async function replaceFailed(failed: Entry): Promise<void> {
    if (performance.now() - failed.madeAt > LONGEST_PAUSE_MS) pauseMs = SHORTEST_PAUSE_MS;
    while (entry === failed) {
      await delay(pauseMs);
      pauseMs = Math.min(pauseMs * 2, LONGEST_PAUSE_MS);
      if (entry === failed) await followAccount(failed).catch(() => {});
    }
  }

  function connectSession(session: Session, lastUse: number): Entry {
    const made: Entry = {
      session,
      lastUse,
      madeAt: performance.now(),
      isLost: false,
      connection: connect({
        url: session.url,
        loadToken: (refusedToken) => loadToken(session.namespace, refusedToken),
        onAuthLost() {
          if (made.isLost) return;
          made.isLost = true;
          console.warn(LOG_TAG, "control-plane-client-auth-lost");
        },
        onFailed(error) {
          console.warn(LOG_TAG, "control-plane-client-failed", { error: quoteAnswer(errorMessage(error)) });
          if (!made.isLost) void replaceFailed(made);
          made.isLost = true;
        },
      }),
    };
    return made;
  }
}

function isSameSession(left: Session, right: Session): boolean {
  return left.url === right.url && left.namespace === right.namespace && left.subject === right.subject;
}
