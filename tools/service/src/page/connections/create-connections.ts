/*
 * Keeps the state of each sign-in by id and gives the view the actions that change it. An attempt
 * is known by its `AbortController`: its outcome counts only while that controller is still the
 * one in the state.
 */
import type { BackendLink } from "../backend-link.ts";
import { describeFailure } from "../format.ts";
import type { PageState } from "../state.ts";
import { connectAccount, connectMcpServer } from "./connect-account.ts";
import type { ConnectionActions, ConnectionState } from "./connection-actions.ts";
import { connectionsView } from "./connections-view.ts";

const IDLE: ConnectionState = { connecting: null, failure: null };

/** Connects outside accounts and servers through the desktop client. */
export function createConnections(onChange: () => void, backend: () => Pick<BackendLink, "call">) {
  const states = new Map<string, ConnectionState>();
  const actions: ConnectionActions = {
    read: (id) => states.get(id) ?? IDLE,
    // Asks for the backend at each sign-in, so a link that was replaced in the meantime isn't
    // used.
    connectAccount: (account, details) =>
      void connect(account, (signal) => connectAccount(account, details, backend(), signal)),
    connectMcpServer: (server) =>
      void connect(`${server.connectionId}:${server.agent}`, (signal) => connectMcpServer(server, signal)),
    cancel(id) {
      const { connecting } = actions.read(id);
      // Dropping the controller from the state makes `connect` ignore the outcome of the canceled
      // attempt.
      change(id, IDLE);
      connecting?.abort();
    },
  };
  return (page: PageState) => connectionsView(page, actions);

  async function connect(id: string, run: (signal: AbortSignal) => Promise<void>): Promise<void> {
    const connecting = new AbortController();
    change(id, { connecting, failure: null });
    const failure = await run(connecting.signal).then(() => null, describeFailure);
    // The person has canceled this sign-in, and needn't hear that it failed.
    if (actions.read(id).connecting !== connecting) return;
    change(id, { connecting: null, failure });
    // The client may still hold a prepared flow, for example if the service refused to start the
    // attempt. The abort has it canceled.
    if (failure) connecting.abort();
  }

  function change(id: string, state: ConnectionState): void {
    states.set(id, state);
    onChange();
  }
}
