/** Something that the person should know before the project goes to a machine. */
export interface LocalPrepWarning {
  code: string;
  severity: "warning";
  title: string;
  message: string;
  details?: Readonly<Record<string, unknown>>;
}

interface Row {
  code: string;
  title: string;
  /** Gets the names, joined by commas. */
  message(names: string, count: number): string;
  /** Lists all names, however many. */
  isWhole?: true;
}

/** What people may expect on the machine but don't get, or get without expecting it. Shown in this order. */
const ROWS = {
  shallow: {
    code: "shallow_git_history",
    title: "Limited Git history",
    message: (names, count) => `Shallow ${count === 1 ? "repository" : "repositories"}: ${names}.`,
    isWhole: true,
  },
  unborn: {
    code: "unborn_git_branch",
    title: "Other branches stay here",
    message: (names) =>
      `The current branch has no commit yet in ${names}. Commit there first to take all branches along.`,
  },
  encrypted: {
    code: "encrypted_git_files",
    title: "Encrypted files",
    message: (names) => `They travel as they were committed in ${names}. Commit your changes to them first.`,
  },
  /** Here, each name is an operation and its repository, such as "merge in api". */
  unfinished: {
    code: "unfinished_git_operation",
    title: "Git is in the middle of something",
    message: (names) => `The machine won't know of it: ${names}. Finish it, and make the bundle then.`,
  },
  nested: {
    code: "nested_git_history",
    title: "History stays here",
    message: (names) =>
      `These repositories travel as plain folders: ${names}. Choose one of them, or the folder around them, by itself.`,
  },
  stashes: {
    code: "git_stashes_left_out",
    title: "Stashes stay here",
    message: (names) => `They hold work that you have left out, in ${names}. With it, they come along.`,
  },
  /** New files in stashes, which the list of new files doesn't show. */
  stashedFiles: {
    code: "git_stashes_with_new_files",
    title: "Stashes hold new files",
    message: (names) =>
      `Files that git didn't track lie in the stashes of ${names}. They travel with what isn't committed.`,
  },
  unticked: {
    code: "added_files_left_out",
    title: "Added files stay here",
    message: (names) =>
      `You have left these out, though they are added to Git: ${names}. Commit them to take them along.`,
  },
  /** Left-out files that no longer exist. They may have been renamed: a renamed file can't be told from a new one. */
  gone: {
    code: "left_out_files_gone",
    title: "Left out, and gone",
    message: (names) =>
      `You have left these out, and they aren't there now: ${names}. If they have another name, leave that out, too.`,
  },
  late: {
    code: "changed_while_packing",
    title: "Changed too late",
    message: (names) => `These changed while the bundle was made: ${names}. Make it again to take them along.`,
  },
  missing: {
    code: "selection_missing",
    title: "Something is missing",
    message: (names) => `You have chosen these, and they aren't in the folder now: ${names}.`,
  },
} satisfies Record<string, Row>;

/** For each kind of warning, the repositories or files that it concerns, mostly as paths from the project's root. */
export type LeftHere = Record<keyof typeof ROWS, string[]>;

const MOST_NAMES = 5;

export function createLeftHere(): LeftHere {
  return Object.fromEntries(Object.keys(ROWS).map((kind) => [kind, []])) as unknown as LeftHere;
}

export function buildLeftHereWarnings(leftHere: LeftHere): LocalPrepWarning[] {
  return Object.entries<Row>(ROWS).flatMap(([kind, { code, isWhole, message, title }]) => {
    const names = leftHere[kind as keyof LeftHere];
    if (names.length === 0) return [];
    const shown = joinNames(names, isWhole ? names.length : MOST_NAMES);
    return [{ code, severity: "warning", title, message: message(shown, names.length) }];
  });
}

/** The repository's path, or its name if it is the whole project. */
export function nameRepo({ displayName, relPath }: { displayName: string; relPath: string }): string {
  return relPath === "." ? displayName : relPath;
}

function joinNames(names: readonly string[], most: number): string {
  const others = names.length - most;
  return names.slice(0, most).join(", ") + (others > 0 ? ` and ${others} more` : "");
}
