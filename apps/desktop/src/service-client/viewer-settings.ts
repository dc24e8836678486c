/*
 * Turns untyped answers into small typed objects, and builds the object that carries a changed
 * coding-agent choice. Missing or malformed fields become null or a default here, so callers
 * needn't check them again.
 */
import { readAnswer } from "./answer-reader.ts";

export interface CodingAgentPreference {
  /** Null when the user has never chosen: then both are enabled. */
  codingAgents: { codex: boolean; claudeCode: boolean } | null;
  updatedAt: number | null;
}

export interface HostingAccessStatus {
  /** Whether the user has a compute-provider key. The key itself isn't passed on. */
  hasAccess: boolean;
  source: "shared" | null;
}

export interface ViewerIdentity {
  userId: string;
  email: string | null;
  name: string | null;
}

export function readCodingAgentPreference(answer: unknown): CodingAgentPreference {
  const { usesClaudeCode, usesCodex } = (answer ?? {}) as Record<string, unknown>;
  const codex = typeof usesCodex === "boolean" ? usesCodex : null;
  const claudeCode = typeof usesClaudeCode === "boolean" ? usesClaudeCode : null;
  // One known choice is enough for an object, and the other agent then counts as enabled:
  // `usesCodex: false` alone gives codex false and claudeCode true.
  return {
    codingAgents:
      codex === null && claudeCode === null ? null : { codex: codex ?? true, claudeCode: claudeCode ?? true },
    updatedAt: readAnswer(answer).number("updatedAt"),
  };
}

export function buildCodingAgentPreference({ claudeCode, codex }: { codex: boolean; claudeCode: boolean }): object {
  // The parameter types vanish at run time, so this also stops values that were merely cast to
  // booleans.
  if (typeof codex !== "boolean" || typeof claudeCode !== "boolean") {
    throw new Error("Desktop coding-agent preference is invalid.");
  }
  if (!codex && !claudeCode) throw new Error("At least one desktop coding agent must be enabled.");
  return { usesCodex: codex, usesClaudeCode: claudeCode };
}

export function readHostingAccessStatus(answer: unknown): HostingAccessStatus {
  const key = readAnswer(answer);
  return { hasAccess: Boolean(key.text("apiKey")), source: key.choice("source", ["shared"]) };
}

export function readViewerIdentity(answer: unknown): ViewerIdentity | null {
  const viewer = readAnswer(answer);
  const userId = viewer.text("userId")?.trim();
  // A blank id counts as no viewer at all, while a blank email or name only becomes null.
  if (!userId) return null;
  return { userId, email: viewer.text("email")?.trim() || null, name: viewer.text("name")?.trim() || null };
}
