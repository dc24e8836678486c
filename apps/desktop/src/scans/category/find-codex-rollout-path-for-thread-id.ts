import { readdir } from "node:fs/promises";
import { join } from "node:path";

/** The file in which the CLI keeps a thread, or null when that home doesn't have it. */
export async function findCodexRolloutPathForThreadId({
  codexHome,
  threadId,
}: {
  codexHome: string;
  threadId: string;
}): Promise<string | null> {
  // Its folders are named after days, but of the time zone that the computer was in.
  const options = { recursive: true, withFileTypes: true } as const;
  const entries = await readdir(join(codexHome, "sessions"), options).catch(() => []);
  const rollout = entries.find(
    (entry) => entry.isFile() && entry.name.includes(threadId) && entry.name.endsWith(".jsonl"),
  );
  return rollout ? join(rollout.parentPath, rollout.name) : null;
}
