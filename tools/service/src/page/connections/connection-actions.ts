import type { McpSignIn, OutsideAccount } from "./connect-account.ts";

/** A connection's sign-in, if one is running, and why the last one failed. */
export interface ConnectionState {
  connecting: AbortController | null;
  failure: string | null;
}

export interface ConnectionActions {
  /** The id is "aws" or "googleCloud", or an MCP server's `connectionId:agent`. */
  read(id: string): ConnectionState;
  connectAccount(account: OutsideAccount, details: { region?: string }): void;
  connectMcpServer(server: McpSignIn): void;
  cancel(id: string): void;
}
