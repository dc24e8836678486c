import { statSync } from "node:fs";
import { join } from "node:path";
import { getEnvironmentData, setEnvironmentData } from "node:worker_threads";
import { locateGitDir } from "./locate-git-dir.ts";

interface Known {
  state: string;
  answer: unknown;
}

const known = new Map<string, Known>();

/**
 * Caches answers that depend on a repository's index alone: several steps need them at the same time, and each would
 * start git. `question` names what `ask` finds out. A worker begins with the answers of the thread that starts it.
 */
export async function askOncePerIndex<Answer>(
  repoRoot: string,
  question: string,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const index = join(locateGitDir(repoRoot).gitDir, "index");
  const info = statSync(index, { bigint: true, throwIfNoEntry: false });
  // Git replaces the index file with each change, so these values change, too.
  const state = [info?.ino, info?.ctimeNs, info?.size].join(" ");
  const key = `${question} ${index}`;
  const former = known.get(key) ?? (getEnvironmentData(key) as Known | undefined);
  // If the work that asked first was stopped, this asks again.
  const answering = former?.state === state ? Promise.resolve(former.answer as Answer).catch(ask) : ask();
  known.set(key, { state, answer: answering });
  const answer = await answering;
  setEnvironmentData(key, { state, answer });
  return answer;
}
