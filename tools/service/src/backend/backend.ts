import { delay } from "@orvane/forgebay-core/time-limit";
import { WebSocketServer } from "ws";
import type { AccessTokens } from "../access-tokens.ts";
import type { ControlGrants } from "../machines/control-grants.ts";
import type { Store } from "../model/store.ts";
import { createPeerServer, type PeerFault } from "../peer-server.ts";
import type { AskProvider } from "../providers/ask-provider.ts";
import type { ObjectStorage } from "../storage/object-storage.ts";
import { BackendError, type FunctionArguments, type FunctionKind, requireArguments } from "./backend-function.ts";
import { backendFunctions } from "./backend-functions.ts";
import { createFileStorage } from "./file-storage.ts";
import { createInitWorkflow } from "./init-workflow.ts";
import { createPracticeAgent } from "./practice-agent.ts";
import { NO_ANSWER, type SyncBackend, serveSyncConnection } from "./sync-connection.ts";

/** The ways in which a test can make a function fail. */
export type FunctionFault =
  | { kind: "error"; message: string; data?: unknown }
  /** Gives no answer. Queries answer once the fault has ended. */
  | { kind: "hang" }
  /** Delays mutations and actions, but not queries. To delay a query, let it hang and end the fault later. */
  | { kind: "late"; ms: number };

export interface Backend {
  readonly port: number;
  fail(fault: PeerFault): Promise<void>;
  recover(): Promise<void>;
  /** Sets the fault of one function, or ends it with null. The name "*" stands for all functions. */
  failFunction(name: string, fault: FunctionFault | null): void;
  /** Ends every realtime connection. Clients may reconnect at once. */
  dropConnections(): void;
  close(): Promise<void>;
}

export interface BackendOptions {
  port?: number;
  tls?: { key: string; cert: string };
  webOrigin?(): string;
  store: Store;
  tokens: AccessTokens;
  grants: ControlGrants;
  storage: ObjectStorage;
  askProvider: AskProvider;
  /** Returns the address at which clients reach the backend. Only called while the backend runs. */
  address(): string;
  onCall?(call: { kind: FunctionKind; name: string; args: FunctionArguments }): void;
}

/** The service's backend: named functions over the realtime protocol of the `convex` client library. */
export async function createBackend(options: BackendOptions): Promise<Backend> {
  const { port, tls, webOrigin, store, tokens, grants, storage, askProvider, address, onCall } = options;
  const functionFaults = new Map<string, FunctionFault>();
  const sockets = new WebSocketServer({ noServer: true });
  const agent = createPracticeAgent(store);
  const initWorkflow = createInitWorkflow(store, storage);
  const files = createFileStorage(store);
  const createUploadUrl = () => address() + files.createUploadPath();
  let lastTimestamp = 0n;

  const syncBackend: SyncBackend = {
    verify: (token) => tokens.verify(token) !== null,
    run,
    watch: store.watch,
    answered: new Map(),
    timestamp() {
      const now = BigInt(Date.now()) * 1_000_000n;
      lastTimestamp = now > lastTimestamp ? now : lastTimestamp + 1n;
      return lastTimestamp;
    },
  };

  const server = await createPeerServer({
    port,
    tls,
    webOrigin,
    answer: files.answer,
    upgrade(request, socket, head) {
      if (!/^\/api\/[^/]+\/sync$/.test(request.url ?? "")) {
        socket.destroy();
        return;
      }
      sockets.handleUpgrade(request, socket, head, (webSocket) => serveSyncConnection(webSocket, syncBackend));
    },
  });

  return {
    port: server.port,
    fail: server.fail,
    recover: server.recover,
    failFunction(name, fault) {
      if (fault) functionFaults.set(name, fault);
      else functionFaults.delete(name);
      store.change(() => {});
    },
    dropConnections() {
      for (const socket of sockets.clients) socket.terminate();
    },
    async close() {
      agent.close();
      initWorkflow.close();
      await server.close();
    },
  };

  function run({ kind, name, args, token }: Parameters<SyncBackend["run"]>[0]): unknown {
    if (kind !== "query") onCall?.({ kind, name, args });
    const fault = functionFaults.get(name) ?? functionFaults.get("*");
    if (fault?.kind === "error") throw new BackendError(fault.message, fault.data);
    if (fault?.kind === "hang" && kind === "query") return NO_ANSWER;
    if (fault && kind !== "query") {
      return fault.kind === "late" ? delay(fault.ms).then(execute) : new Promise(() => {});
    }
    return execute();

    function execute(): unknown {
      const found = Object.hasOwn(backendFunctions, name) ? backendFunctions[name] : undefined;
      if (found?.kind !== kind) throw new BackendError(`Could not find public function for '${name}' as a ${kind}.`);
      requireArguments(args, found.args);
      const userId = (token && tokens.verify(token)?.sub.split("|")[0]) ?? null;
      const account = store.model.accounts.find(({ id }) => id === userId) ?? null;
      const context = { model: store.model, account, now: Date.now(), grants, storage, askProvider, createUploadUrl };
      if (kind === "query") return found.run(context, args);
      const result = store.change(() => found.run(context, args));
      // An action may change the model again after it has waited for something. Live queries have to follow that, too.
      return result instanceof Promise ? result.finally(() => store.change(() => {})) : result;
    }
  }
}
