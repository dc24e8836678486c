import { withSystemTrustWebSocket } from "@orvane/forgebay-core/system-trust";
import { delay } from "@orvane/forgebay-core/time-limit";
import { type ConnectionState, ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import { type ClientOptions, WebSocket } from "ws";
import { createConnectionCheck } from "./create-connection-check.ts";

export type BackendFunctionKind = "query" | "mutation" | "action";
export type { ConnectionState };

/** What a live source offers while it is open. */
export interface LiveHandle<Value> {
  end(): void;
  /** The value already held, if there is one. */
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
  /** Calls still waiting are not settled. */
  close(): Promise<void>;
}

export interface BackendConnectionOptions {
  url: string;
  /** A token other than the refused one, null when the session is over, or a failure that will pass. */
  loadToken(refusedToken: string | null): Promise<string | null>;
  onAuthLost(): void;
  /** The connection is no longer of use. */
  onFailed(error: unknown): void;
  /** Pause after a token that could not be loaded. */
  tokenRetryMs?: number;
  /** How long the backend may say nothing while a connection is being made. */
  handshakeLimitMs?: number;
}

export function connectBackend(options: BackendConnectionOptions): BackendConnection {
  const { handshakeLimitMs = 10_000, loadToken, onAuthLost, onFailed, tokenRetryMs = 3_000, url } = options;
  let lastToken: string | null = null;
  const check = createConnectionCheck({ isClosed: () => client.closed });
  const client = new ConvexClient(url, {
    // Else the token is renewed only after the server has dropped the connection, which fails every running action.
    initialAuthTokenReuse: true,
    logger: false,
    // The address has been checked, and the check would put it into an error.
    skipConvexDeploymentUrlCheck: true,
    webSocketConstructor: createSocketClass(
      // The realtime client itself gives up an attempt after a minute, though the network may have changed long before.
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

  /** A failure would leave the realtime client paused for good, so it waits here until the problem has passed. */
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
 * Sockets that report what their listeners throw. The realtime client throws there when the backend gives up on it, and
 * that would end the whole process.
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

/** Reading a held error throws it; the subscription reports it too. */
function readHeldValue(query: { getCurrentValue(): unknown }): unknown {
  try {
    return query.getCurrentValue();
  } catch {
    return undefined;
  }
}
