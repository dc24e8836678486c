/**
 * The folders in "refs" that travel: branches, tags, fetched reviews and the like. Others may hold a tool's snapshots
 * of all files, even of those that the person has left out.
 */
const KINDS = ["changes", "heads", "merge-requests", "notes", "pull", "remotes", "replace", "tags"];

const NAMES = new RegExp(`^refs/(?:stash|(?:${KINDS.join("|")})/[^\\0- \\x7f]+)$`);

/** Arguments for git commands that take revisions: all references that a machine gets, except HEAD and the stashes. */
export const TRAVELLING_REFERENCES: readonly string[] = KINDS.flatMap((kind) => [
  // iCloud and the like leave copies such as "main 2", which are no branches. Git only warns of them, or fails.
  "--exclude=*[[:space:][:cntrl:]]*",
  `--glob=refs/${kind}/*`,
]);

/** Whether a machine gets the reference with this full name. `stashes` are those that travel. */
export function isTravellingReference(name: string, stashes: readonly string[]): boolean {
  return NAMES.test(name) && (stashes.length > 0 || name !== "refs/stash");
}
