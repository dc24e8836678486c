/** Below "refs": branches, tags and the like, and the reviews that people fetch. Others may be a tool's snapshots of all files. */
const KINDS = ["changes", "heads", "merge-requests", "notes", "pull", "remotes", "replace", "tags"];

const NAMES = new RegExp(`^refs/(?:stash|(?:${KINDS.join("|")})/[^\\0- \\x7f]+)$`);

/** For git commands that take revisions: all that a machine gets but HEAD and the stashes. */
export const TRAVELLING_REFERENCES: readonly string[] = KINDS.flatMap((kind) => [
  // iCloud and the like leave copies such as "main 2", which are no branches. Git only warns of them, or fails.
  "--exclude=*[[:space:][:cntrl:]]*",
  `--glob=refs/${kind}/*`,
]);

/** Whether a machine gets the reference with this whole name. Takes the stashes that travel. */
export function isTravellingReference(name: string, stashes: readonly string[]): boolean {
  return NAMES.test(name) && (stashes.length > 0 || name !== "refs/stash");
}
