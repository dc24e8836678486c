import { ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import { WebSocket } from "ws";
import type { Service } from "./service.ts";

export interface SignedInUser {
  /** Runs an action or a mutation of the backend. Actions are in the modules whose names end with "Node". */
  // biome-ignore lint/suspicious/noExplicitAny: Each function answers in its own form.
  call(name: string, args: object): Promise<any>;
  close(): Promise<void>;
}

/** A user of the service without a client, for tests of the service itself. */
export function signIn({ addresses, control }: Service, userId: string): SignedInUser {
  const client = new ConvexClient(addresses.backend, {
    logger: false,
    webSocketConstructor: WebSocket as unknown as typeof globalThis.WebSocket,
  });
  const { token } = control.sessions.start(userId);
  client.setAuth(async () => token);
  return {
    call: (name, args) =>
      name.includes("Node:")
        ? client.action(name as unknown as FunctionReference<"action">, args)
        : client.mutation(name as unknown as FunctionReference<"mutation">, args),
    close: () => client.close(),
  };
}
