import { CodedError } from "@orvane/forgebay-core/coded-error";
import {
  CONVEX_URL_VARIABLES,
  readFirstVariable,
  resolveDesktopControlPlaneBaseUrl,
  resolveDesktopConvexUrl,
} from "../foundation/service-urls.ts";
import type { DesktopAuthStorage } from "../sign-in/auth-storage.ts";
import { readAccessTokenUserId } from "./access-token.ts";
import { AUTH_MISSING_MESSAGE, createAccountConnection } from "./account-connection.ts";
import { AUTH_ACCOUNTS_STORAGE_KEY, buildConvexAuthStorageKey, readActiveAuthNamespace } from "./account-namespace.ts";
import {
  type BackendConnection,
  type BackendConnectionOptions,
  type BackendFunctionKind,
  type ConnectionState,
  connectBackend,
} from "./backend-connection.ts";
import { type BackendFunctionOperations, createBackendFunctionOperations } from "./backend-functions.ts";
import { callConvexViewerFunction } from "./call-convex-viewer-function.ts";
import { type ComputerAccessFunctionName, findComputerAccessFunction } from "./computer-access-functions.ts";
import { createControlPlaneRequests, readTokenMember } from "./control-plane-requests.ts";
import { createLiveSubscriptions, type LiveSubscriptionOperations } from "./live-subscriptions.ts";
import { type ManagedDaemonRecovery, recoverManagedDaemon } from "./recover-managed-daemon.ts";
import { createSessionTokens } from "./session-tokens.ts";

/** Reaches the service for the main process, as the account that is signed in at that moment. */
export interface DesktopControlPlaneClient extends BackendFunctionOperations, LiveSubscriptionOperations {
  /** The access token, renewed when due, or null when nobody is signed in. */
  loadControlPlaneToken(): Promise<string | null>;
  /** An entry of the stored sign-in for the page. See `SessionTokens`. */
  readForPage(key: string): Promise<string | null>;
  /** Signs the active account out on this computer. */
  forgetSession(): Promise<void>;
  /** The signed-in user's id, without a request. */
  readStoredViewerUserId(): Promise<string | null>;
  callComputerAccess(name: ComputerAccessFunctionName, args?: object): Promise<unknown>;
  fetchInitRelayTokenForLocalCodexProxy(): Promise<string>;
  recoverManagedDaemonControlTarget(recovery: ManagedDaemonRecovery): Promise<void>;
  /** Null while there is no connection, such as before the first operation. */
  getConnectionState(): ConnectionState | null;
  /** Ends every subscription and the connection. */
  close(): Promise<void>;
}

export function createDesktopControlPlaneClient({
  connect = connectBackend,
  desktopAuthStorage,
  env = process.env,
  isPackaged = false,
}: {
  connect?(options: BackendConnectionOptions): BackendConnection;
  desktopAuthStorage: Pick<DesktopAuthStorage, "getItem" | "setItems">;
  env?: NodeJS.ProcessEnv;
  isPackaged?: boolean;
}): DesktopControlPlaneClient {
  const requests = createControlPlaneRequests({
    resolveBaseUrl: () => resolveDesktopControlPlaneBaseUrl({ env, isPackaged }),
  });
  const tokens = createSessionTokens({ refreshSession: requests.refreshSession, storage: desktopAuthStorage });
  const account = createAccountConnection({
    connect,
    loadToken: tokens.load,
    onReplaced: (connection) => subscriptions.rebindActiveSubscriptions(connection),
    resolveActiveAuthNamespace,
    resolveUrl: () => resolveDesktopConvexUrl({ env, isPackaged }),
  });
  const subscriptions = createLiveSubscriptions(account.use);

  return {
    ...createBackendFunctionOperations(callBackend),
    ...subscriptions.operations,
    loadControlPlaneToken,
    readForPage: tokens.readForPage,
    forgetSession: async () => tokens.forget(await resolveActiveAuthNamespace()),
    readStoredViewerUserId: async () =>
      readAccessTokenUserId(await tokens.readStored(await resolveActiveAuthNamespace())),
    async callComputerAccess(name, args = {}) {
      const [kind, functionName] = findComputerAccessFunction(name);
      return callBackend(kind, functionName, args);
    },
    fetchInitRelayTokenForLocalCodexProxy,
    recoverManagedDaemonControlTarget: (recovery) => recoverManagedDaemon(account.use, recovery),
    getConnectionState: () => account.current?.readState() ?? null,
    async close() {
      subscriptions.endAll();
      await account.close();
    },
  };

  async function callBackend(kind: BackendFunctionKind, name: string, args: object): Promise<unknown> {
    return account.use((connection) => callConvexViewerFunction(connection, kind, name, args));
  }

  async function loadControlPlaneToken(): Promise<string | null> {
    return tokens.load(await resolveActiveAuthNamespace());
  }

  async function fetchInitRelayTokenForLocalCodexProxy(): Promise<string> {
    const ask = (token: string) =>
      requests.requestControlPlaneJson({ method: "POST", path: "/codex/init-relay-token", token });
    const token = await requireControlPlaneToken();
    const answer = await ask(token).catch(async (error: unknown) => {
      if (!(error instanceof CodedError) || error.code !== "http_401") throw error;
      return ask(await requireControlPlaneToken(token));
    });
    const relayToken = readTokenMember(answer, "token");
    if (!relayToken) throw new Error("Could not prepare Codex proxy login for setup.");
    return relayToken;
  }

  async function requireControlPlaneToken(refusedToken?: string): Promise<string> {
    const token = await tokens.load(await resolveActiveAuthNamespace(), refusedToken);
    if (!token) throw new Error(AUTH_MISSING_MESSAGE);
    return token;
  }

  /** Read again for each operation, so that an account switch in the page takes effect at once. */
  async function resolveActiveAuthNamespace(): Promise<string> {
    // The address as it is written, not normalised as a URL: the page builds its storage keys the same way.
    const base = readFirstVariable(env, CONVEX_URL_VARIABLES) || resolveDesktopConvexUrl({ env, isPackaged });
    const key = buildConvexAuthStorageKey(AUTH_ACCOUNTS_STORAGE_KEY, base);
    return readActiveAuthNamespace(await desktopAuthStorage.getItem(key), base);
  }
}
