import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** The file in which the Codex CLI keeps a thread, or null when that home doesn't have it. */
export async function findCodexRolloutPathForThreadId({
  codexHome,
  threadId,
}: {
  codexHome: string;
  threadId: string;
}): Promise<string | null> {
  if (!codexHome || !threadId) return null;
  // Searches all folders: they are named after days, in the time zone that the computer was in.
  const options = { recursive: true, withFileTypes: true } as const;
  const entries = await readdir(join(codexHome, "sessions"), options).catch(() => []);
  const isRollout = (name: string) => name.includes(threadId) && name.endsWith(".jsonl");
  const rollout = entries.find((entry) => entry.isFile() && isRollout(entry.name));
  return rollout ? join(rollout.parentPath, rollout.name) : null;
}
