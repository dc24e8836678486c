/** For git commands that take revisions: all branches, tags and the like that a machine can use. */
export const ALL_REFERENCES = [
  // iCloud and the like leave copies such as "main 2", which are no branches. Git only warns of them, or fails.
  "--exclude=*[[:space:][:cntrl:]]*",
  // Jujutsu keeps snapshots of the whole folder there, also with files that people have left out or told git to ignore.
  "--exclude=refs/jj/*",
  "--all",
] as const;

/** Whether it is a copy of a branch. Takes a path below "refs". */
export function isStrayCopy(path: string): boolean {
  return /[ \p{Cc}]/u.test(path);
}
