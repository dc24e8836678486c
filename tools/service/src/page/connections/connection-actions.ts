import type { McpSignIn, OutsideAccount } from "./connect-account.ts";

/** What a person does about one connection right now, and how it went the last time. */
export interface ConnectionState {
  connecting: AbortController | null;
  failure: string | null;
}

export interface ConnectionActions {
  /** By the account's name, or the server's and the agent's. */
  read(id: string): ConnectionState;
  connectAccount(account: OutsideAccount, details: { region?: string }): void;
  connectMcpServer(server: McpSignIn): void;
  cancel(id: string): void;
}
