import { inspectGit } from "./inspection-git.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { MAX_LIST_BYTES } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** A path's whole history takes many seconds in a very big repository. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** By folder and paths. Lives as long as one bundle is made. */
export type RecordedCommits = Map<string, Promise<ReadonlySet<string>>>;

/** The commits that the branches around a submodule have ever asked for, at its path or at those of the others. */
export async function readRecordedCommits(
  folder: string,
  path: string,
  known: RecordedCommits,
): Promise<ReadonlySet<string>> {
  const { submodules } = await readIndexFacts(folder);
  // To look for all takes no longer than for one. Only a former submodule isn't among them.
  const paths = submodules.includes(path) ? submodules : [path];
  const key = [folder, ...paths].join("\0");
  const commits = known.get(key) ?? findRecordedCommits(folder, paths);
  known.set(key, commits);
  return commits;
}

async function findRecordedCommits(folder: string, paths: readonly string[]): Promise<ReadonlySet<string>> {
  const options = { maxBuffer: MAX_LIST_BYTES, timeoutMs: TIMEOUT_MS };
  const places = ["--", ...paths.map((path) => `:(top,literal)${path}`)];
  // A new branch has no commit yet.
  const starts = ["--ignore-missing", ...TRAVELLING_REFERENCES, "HEAD"];
  const commits = await inspectGit(folder, ["rev-list", "--full-history", ...starts, ...places], options);
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-m", "--raw", "--no-abbrev", "--no-commit-id"];
  // Else "ignore = all" in .gitmodules hides them.
  const query = [...compare, "--ignore-submodules=none", ...places];
  const changes = await inspectGit(folder, query, { ...options, input: `${commits}\n` });
  return new Set(changes.match(/(?<=^:\d+ 160000 \w+ )\w+/gm));
}
