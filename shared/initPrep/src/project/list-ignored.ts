import { inspectGit } from "../git/inspection-git.ts";
import { CommandError } from "../git/run-command.ts";
import { mapInParallel } from "./map-in-parallel.ts";

/** Exit code of `git check-ignore`. */
const NONE = 1;

/**
 * Those of a repository's paths that it ignores. What lies behind a link never counts, and nothing of which git has a part,
 * unless it is to forget what it has.
 */
export async function listIgnored(
  repoRoot: string,
  paths: readonly string[],
  { hasIndex = true } = {},
): Promise<Set<string>> {
  if (paths.length === 0) return new Set();
  const query = ["check-ignore", ...(hasIndex ? [] : ["--no-index"]), "--stdin", "-z"];
  try {
    const answer = await inspectGit(repoRoot, query, { input: paths.join("\0") });
    return new Set(answer.split("\0").filter(Boolean));
  } catch (error) {
    if (!(error instanceof CommandError)) throw error;
    if (error.exitCode === NONE || paths.length === 1) return new Set();
    // For one path behind a link or in a submodule, git refuses them all.
    const answers = await mapInParallel(paths, (path) => listIgnored(repoRoot, [path], { hasIndex }));
    return new Set(answers.flatMap((ignored) => [...ignored]));
  }
}
