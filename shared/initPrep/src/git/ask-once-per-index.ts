import { statSync } from "node:fs";
import { join } from "node:path";
import { locateGitDir } from "./locate-git-dir.ts";

const known = new Map<string, { state: string; answer: Promise<unknown> }>();

/**
 * For what a repository's index alone decides: several steps want to know it at the same time, and git takes a start for each.
 * `question` names what `ask` finds out.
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
  const former = known.get(key);
  // Whoever asked first may have been stopped.
  const answer = former?.state === state ? (former.answer as Promise<Answer>).catch(ask) : ask();
  known.set(key, { state, answer });
  return answer;
}
