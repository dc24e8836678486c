import { randomUUID } from "node:crypto";

export const LOG_TAG = "[desktop-claude-oauth]";

type Status = "armed" | "accepted" | "canceled" | "closed" | "error" | "ok" | "ready" | "rejected" | "start";

export type ClaudeOauthLog = ReturnType<typeof createClaudeOauthLog>;

/** Writes down the steps of one sign-in. No address, code or token belongs here. */
export function createClaudeOauthLog() {
  const flowId = randomUUID();
  return function logDesktopClaudeOauthLifecycle(stage: string, status: Status, fields: object = {}): void {
    const write = status === "error" || status === "rejected" ? console.warn : console.info;
    write(LOG_TAG, { flowId, stage, status, ...fields });
  };
}
