/*
 * Connects the page to its Convex backend: query results and the connection's state come in
 * through the listeners, and actions and mutations go out through `call`. The overview is followed
 * from the start, but a thread only after `openThread`, and just one at a time.
 */
import type { ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import type { Thread } from "../model/model.ts";
import { describeFailure } from "./format.ts";
import type { Overview } from "./state.ts";

export interface BackendLink {
  signIn(accessToken: () => Promise<string | null>): void;
  signOut(): void;
  openThread(threadId: string | null): void;
  /** Runs an action if the name's module ends in "Node", else a mutation. */
  call<T>(name: string, args: Record<string, unknown>): Promise<T>;
}

interface BackendListeners {
  onOverview(overview: Overview): void;
  onThread(thread: Thread | null): void;
  onConnection(online: boolean): void;
}

/** The page's live connection to the service's backend. */
export async function linkBackend(
  address: string,
  { onOverview, onThread, onConnection }: BackendListeners,
): Promise<BackendLink> {
  // Loaded late: the page shows itself before it needs the library.
  const library = await import("convex/browser");
  const client: ConvexClient = new library.ConvexClient(address, { logger: false, unsavedChangesWarning: false });
  // Ends the current thread's subscription; does nothing while no thread is open.
  let closeThread = () => {};
  client.onUpdate(query("workbench:overview"), {}, onOverview);
  // A first attempt still under way counts as online, so the page doesn't report an outage while
  // it loads. No socket and 0 retries gives true; no socket and 1 retry gives false.
  client.subscribeToConnectionState(({ isWebSocketConnected, connectionRetries }) =>
    onConnection(isWebSocketConnected || connectionRetries === 0),
  );

  return {
    signIn: (accessToken) => client.setAuth(accessToken),
    signOut: () => client.client.clearAuth(),
    openThread(threadId) {
      // Without this, updates of the previous thread would keep arriving and replace the new one
      // on the page.
      closeThread();
      closeThread = threadId ? client.onUpdate(query("workbench:thread"), { threadId }, onThread) : () => {};
    },
    async call(name, args) {
      try {
        return name.includes("Node:")
          ? await client.action(name as unknown as FunctionReference<"action">, args)
          : await client.mutation(name as unknown as FunctionReference<"mutation">, args);
      } catch (error) {
        // The cause has to stay: `sendAlong` reads the missing transfers' ids from its `data`.
        throw new Error(describeFailure(error), { cause: error });
      }
    },
  };
}

/**
 * The cast skips type checking, so a misspelled name shows up only at run time.
 */
function query(name: string): FunctionReference<"query"> {
  return name as unknown as FunctionReference<"query">;
}
