import { withSystemTrustWebSocket } from "@orvane/forgebay-core/system-trust";
import { delay } from "@orvane/forgebay-core/time-limit";
import { type ConnectionState, ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import { type ClientOptions, WebSocket } from "ws";
import { createConnectionCheck } from "./create-connection-check.ts";

export type BackendFunctionKind = "query" | "mutation" | "action";
export type { ConnectionState };

/** An open subscription to a live value. */
export interface LiveHandle<Value> {
  end(): void;
  /** The value that the connection already has, if any. */
  read(): Value | undefined;
}

/** One realtime connection to the service's backend, for one signed-in session. It reconnects by itself. */
export interface BackendConnection {
  call(kind: BackendFunctionKind, name: string, args: object): Promise<unknown>;
  watchQuery(
    name: string,
    args: object,
    onValue: (value: unknown) => void,
    onError: (error: Error) => void,
  ): LiveHandle<unknown>;
  watchState(onChange: (state: ConnectionState) => void): LiveHandle<ConnectionState>;
  readState(): ConnectionState;
  /** Calls that still wait for an answer never settle. */
  close(): Promise<void>;
}

export interface BackendConnectionOptions {
  url: string;
  /** Resolves to a token other than the refused one, or to null when the session is over. Any failure is temporary. */
  loadToken(refusedToken: string | null): Promise<string | null>;
  onAuthLost(): void;
  /** Called when the connection can't be used any more. */
  onFailed(error: unknown): void;
  /** How long to wait before trying again when a token can't be loaded. */
  tokenRetryMs?: number;
  /** How long the backend may say nothing while a connection is being made. */
  handshakeLimitMs?: number;
}

export function connectBackend(options: BackendConnectionOptions): BackendConnection {
  const { handshakeLimitMs = 10_000, loadToken, onAuthLost, onFailed, tokenRetryMs = 3_000, url } = options;
  let lastToken: string | null = null;
  const check = createConnectionCheck({ isClosed: () => client.closed });
  const client = new ConvexClient(url, {
    // Uses the first token until it nearly expires. By default, the realtime client has it renewed after connecting. If
    // that brings the same token, it is renewed only once the server refuses it, which fails every running action.
    initialAuthTokenReuse: true,
    logger: false,
    // The address has been checked already, and the realtime client's check would put it into an error message.
    skipConvexDeploymentUrlCheck: true,
    webSocketConstructor: createSocketClass(
      // Gives up an attempt sooner than the realtime client, which waits a minute even if the network has changed.
      { handshakeTimeout: handshakeLimitMs },
      check.follow,
      onFailed,
    ) as unknown as typeof globalThis.WebSocket,
  });
  client.setAuth(fetchToken, (isAuthenticated) => {
    if (!isAuthenticated) onAuthLost();
  });

  return {
    call: (kind, name, args) => check.during(call(kind, name, args)),
    watchQuery(name, args, onValue, onError) {
      const query = client.onUpdate(reference<"query">(name), args, onValue, onError);
      return { end: () => query.unsubscribe(), read: () => readHeldValue(query) };
    },
    watchState: (onChange) => ({ end: client.subscribeToConnectionState(onChange), read: readState }),
    readState,
    close: () => client.close(),
  };

  function call(kind: BackendFunctionKind, name: string, args: object): Promise<unknown> {
    if (kind === "query") return client.query(reference<"query">(name), args);
    if (kind === "mutation") return client.mutation(reference<"mutation">(name), args);
    return client.action(reference<"action">(name), args);
  }

  function readState(): ConnectionState {
    return client.connectionState();
  }

  /** A failure would leave the realtime client paused for good, so this tries again until there is an answer. */
  async function fetchToken({ forceRefreshToken }: { forceRefreshToken: boolean }): Promise<string | null> {
    while (!client.closed) {
      try {
        lastToken = await loadToken(forceRefreshToken ? lastToken : null);
        return lastToken;
      } catch {
        await delay(tokenRetryMs);
      }
    }
    return null;
  }
}

/**
 * Sockets that report errors thrown by their listeners. The realtime client's listener throws when the backend gives up
 * on it, and an uncaught error would end the whole process.
 */
function createSocketClass(
  options: ClientOptions,
  onMade: (socket: WebSocket) => void,
  onFailed: (error: unknown) => void,
) {
  return class extends withSystemTrustWebSocket(WebSocket) {
    constructor(url: string) {
      super(url, options);
      onMade(this);
    }

    override emit(event: string | symbol, ...args: unknown[]): boolean {
      try {
        return super.emit(event, ...args);
      } catch (error) {
        onFailed(error);
        return true;
      }
    }
  };
}

/** The realtime client takes plain names; only its types ask for more. */
function reference<Kind extends BackendFunctionKind>(name: string): FunctionReference<Kind> {
  return name as unknown as FunctionReference<Kind>;
}

/** If the query has failed, reading its value throws. The subscription reports that error, so ignore it here. */
function readHeldValue(query: { getCurrentValue(): unknown }): unknown {
  try {
    return query.getCurrentValue();
  } catch {
    return undefined;
  }
}
