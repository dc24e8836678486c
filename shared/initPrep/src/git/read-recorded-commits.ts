import { join } from "node:path";
import { findEntry } from "./find-entry.ts";
import { inspectGit } from "./inspection-git.ts";
import { readSubmoduleNames } from "./list-submodules.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { MAX_LIST_BYTES } from "./run-command.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** A path's whole history takes many seconds in a very big repository. */
const TIMEOUT_MS = 2 * 60 * 60_000;

/** Takes a submodule's name. Gives the commits that the history around it has ever asked for, also in the others. */
export type RecordedCommits = (name: string) => Promise<ReadonlySet<string>>;

/** Looks into the branches of a folder, and into `others` of its commits. Lives as long as one bundle is made. */
export function createRecordedCommits(folder: string, others: readonly string[] = []): RecordedCommits {
  let places: Promise<string[]> | undefined;
  let commits: Promise<ReadonlySet<string>> | undefined;
  return async (name) => {
    // Nobody updates the submodules of one that isn't checked out.
    if (!findEntry(join(folder, ".git"))) return new Set();
    places ??= listPlaces(folder);
    const paths = await places;
    // Only a former one isn't among them.
    if (!paths.includes(name)) return findCommits(folder, others, [name]);
    // To look for all takes no longer than for one.
    commits ??= findCommits(folder, others, paths);
    return commits;
  };
}

/** Where the submodules lie, and where they lay when they were added: git has named them after that. */
async function listPlaces(folder: string): Promise<string[]> {
  const [{ submodules }, names] = await Promise.all([readIndexFacts(folder), readSubmoduleNames(folder)]);
  return [...new Set([...submodules, ...names.values()])];
}

async function findCommits(
  folder: string,
  others: readonly string[],
  paths: readonly string[],
): Promise<ReadonlySet<string>> {
  const options = { maxBuffer: MAX_LIST_BYTES, timeoutMs: TIMEOUT_MS };
  const places = ["--", ...paths.map((path) => `:(top,literal)${path}`)];
  // A new branch has no commit yet.
  const starts = ["--ignore-missing", ...TRAVELLING_REFERENCES, "HEAD", ...others];
  const commits = await inspectGit(folder, ["rev-list", "--full-history", ...starts, ...places], options);
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-m", "--raw", "--no-abbrev", "--no-commit-id"];
  // Else "ignore = all" in .gitmodules hides them.
  const query = [...compare, "--ignore-submodules=none", ...places];
  const changes = await inspectGit(folder, query, { ...options, input: `${commits}\n` });
  return new Set(changes.match(/(?<=^:\d+ 160000 \w+ )\w+/gm));
}
