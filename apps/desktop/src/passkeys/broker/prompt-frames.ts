import { asRecord } from "@orvane/forgebay-core/read-value";
import type { DaemonFrame } from "../../machine-daemon/daemon-frames.ts";

const MAX_PROMPT_LIFETIME_MS = 120_000;

/** The id of the prompt that waits, or null when none does; undefined for an invalid announcement. */
export function readAnnouncedPrompt(prompt: unknown): string | null | undefined {
  if (prompt === null) return null;
  const { createdAt, id } = asRecord(prompt) ?? {};
  const isDated = typeof createdAt === "string" && !Number.isNaN(Date.parse(createdAt));
  return isDated && typeof id === "string" && id !== "" ? id : undefined;
}

/**
 * The claimed prompt, unchanged, and how long it may take; null if the frame is invalid or doesn't answer the claim.
 */
export function readClaimedPrompt(
  { expiresInMs, prompt: value, requestId }: DaemonFrame,
  claim: { promptId: string; requestId: string },
): { expiresInMs: number; prompt: DaemonFrame } | null {
  const prompt = asRecord(value);
  const isPrompt =
    prompt?.id === claim.promptId &&
    (prompt.operation === "create" || prompt.operation === "get") &&
    typeof prompt.origin === "string" &&
    typeof prompt.optionsJson === "string";
  const isLifetime =
    Number.isInteger(expiresInMs) && Number(expiresInMs) >= 1 && Number(expiresInMs) <= MAX_PROMPT_LIFETIME_MS;
  return requestId === claim.requestId && isPrompt && isLifetime ? { expiresInMs: Number(expiresInMs), prompt } : null;
}
