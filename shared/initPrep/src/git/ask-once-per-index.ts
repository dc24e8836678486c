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
 * For what a repository's index alone decides: several steps want to know it at the same time, and git takes a start for each.
 * `question` names what `ask` finds out. A worker begins with the answers of whoever starts it.
 */
export async function askOncePerIndex<Answer>(
  repoRoot: string,
  question: string,
  ask: () => Promise<Answer>,
): Promise<Answer> {
  const index = join(locateGitDir(repoRoot).gitDir, "index");
  const info = statSync(index, { bigint: true, throwIfNoEntry: false });
  // Git writes a new file for each change.
  const state = [info?.ino, info?.ctimeNs, info?.size].join(" ");
  const key = `${question} ${index}`;
  const former = known.get(key) ?? (getEnvironmentData(key) as Known | undefined);
  // Whoever asked first may have been stopped.
  const answering = former?.state === state ? Promise.resolve(former.answer as Answer).catch(ask) : ask();
  known.set(key, { state, answer: answering });
  const answer = await answering;
  setEnvironmentData(key, { state, answer });
  return answer;
}
