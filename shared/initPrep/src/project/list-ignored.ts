import { inspectGit } from "../git/inspection-git.ts";
import { CommandError } from "../git/run-command.ts";
import { mapInParallel } from "./map-in-parallel.ts";

/** Exit code of `git check-ignore` if none of the paths is ignored. */
const NONE = 1;

/**
 * Returns those of the paths that the repository ignores, never one behind a link. By default, a path with tracked
 * files doesn't count as ignored. With `hasIndex: false` it can, as if git tracked nothing.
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
    // Asks for each path alone: git refuses them all if one lies behind a link or in a submodule.
    const answers = await mapInParallel(paths, (path) => listIgnored(repoRoot, [path], { hasIndex }));
    return new Set(answers.flatMap((ignored) => [...ignored]));
  }
}
