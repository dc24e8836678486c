/**
 * For git commands that take revisions. iCloud and the like leave copies such as "main 2" among the branches, which are none: git
 * warns of them in one command, and fails over them in the next.
 */
export const ALL_REFERENCES = ["--exclude=*[[:space:][:cntrl:]]*", "--all"] as const;

/** Whether it is such a copy. Takes a path below "refs". */
export function isStrayCopy(path: string): boolean {
  return /[ \p{Cc}]/u.test(path);
}
