import { findEntry } from "./find-entry.ts";
import { inspectGit } from "./inspection-git.ts";
import { TRAVELLING_REFERENCES } from "./travelling-references.ts";

/** A path's whole history takes many seconds in a very big repository. */
const TIMEOUT_MS = 2 * 60 * 60_000;
const MAX_LIST_BYTES = 500 * 1024 ** 2;

/** The commits of the submodule at a path that the branches around it have ever asked for. */
export async function readRecordedCommits(folder: string, path: string): Promise<Set<string>> {
  // Nobody updates the submodules of one that isn't checked out.
  if (!findEntry(`${folder}/.git`)) return new Set();
  const options = { maxBuffer: MAX_LIST_BYTES, timeoutMs: TIMEOUT_MS };
  const place = ["--", `:(top,literal)${path}`];
  // A new branch has no commit yet.
  const starts = ["--ignore-missing", ...TRAVELLING_REFERENCES, "HEAD"];
  const commits = await inspectGit(folder, ["rev-list", "--full-history", ...starts, ...place], options);
  const compare = ["diff-tree", "--stdin", "--root", "-r", "-m", "--raw", "--no-abbrev", "--no-commit-id"];
  // Else "ignore = all" in .gitmodules hides them.
  const query = [...compare, "--ignore-submodules=none", ...place];
  const changes = await inspectGit(folder, query, { ...options, input: `${commits}\n` });
  return new Set(changes.match(/(?<=^:\d+ 160000 \w+ )\w+/gm));
}
