import { randomUUID } from "node:crypto";

export const LOG_TAG = "[desktop-claude-oauth]";

type Status = "armed" | "accepted" | "canceled" | "closed" | "error" | "ok" | "ready" | "rejected" | "start";

export type ClaudeOauthLog = ReturnType<typeof createClaudeOauthLog>;

/** Logs the steps of one sign-in. Never pass it addresses, codes or tokens. */
export function createClaudeOauthLog() {
  const flowId = randomUUID();
  return function logDesktopClaudeOauthLifecycle(stage: string, status: Status, fields: object = {}): void {
    const write = status === "error" || status === "rejected" ? console.warn : console.info;
    write(LOG_TAG, { flowId, stage, status, ...fields });
  };
}
