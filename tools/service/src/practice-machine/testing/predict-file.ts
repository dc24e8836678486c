import { liesInExcluded, toChoicePath } from "../../page/project-setup/file-choices.ts";
import type { WorkingFolder } from "./read-work.ts";
import type { ShownProject } from "./send-project.ts";

/** What a machine must have of one of the project's files. */
export interface Prediction {
  /** The file's content; null if the machine must not have the file. */
  content: string | null;
  /** The content that git has staged or committed, which may arrive, too. */
  staged?: string;
  reason: string;
}

/** A project's files on this computer, and what the pages have shown of them. */
export interface SentProject {
  files: ReadonlyMap<string, string>;
  /** The innermost first. */
  folders: readonly WorkingFolder[];
  shown: ShownProject;
}

const NO_HISTORY = { head: new Map<string, string>(), index: new Map<string, string>(), leftOutFolders: [] };

/**
 * Predicts a file on the machine. If the pages have shown it as travelling, it has the same content as here; otherwise,
 * it is there as git has it, or not at all. Null where the pages say nothing.
 */
export function predictFile(path: string, { files, folders, shown }: SentProject): Prediction | null {
  const here = files.get(path) ?? null;
  const folder = folders.find(({ prefix }) => path.startsWith(prefix));
  const isOwn = folder && bringsHistory(folder, { folders, shown });
  const inFolder = path.slice(folder?.prefix.length);
  const { head, index, leftOutFolders } = isOwn ? folder : NO_HISTORY;
  // There are no patches for submodules.
  const known = shown.takesChanges && !folder?.isSubmodule ? index : head;
  const travels = (reason: string) => ({ content: here, staged: known.get(inFolder), reason });
  const isOutside = leftOutFolders.some((each) => inFolder.startsWith(each));
  const stays = (reason: string, version = isOutside ? NO_HISTORY.head : known) => ({
    content: version.get(inFolder) ?? null,
    reason,
  });

  // What was decided for the file itself counts, or else for the nearest folder above it.
  const decided = listPlaces(path).find((each) => shown.reviewed.has(each) || isExcluded(each, shown));
  const isReviewed = decided === undefined ? undefined : shown.reviewed.get(decided);
  if (!isOwn && decided !== path && /(^|\/)(build|dist|node_modules|worktrees)\//.test(path)) return null;
  // A ticked folder brings only what git doesn't have.
  if (isReviewed && (decided === path || !known.has(inFolder))) return travels("ticked in the review");
  // A staged deletion travels all the same: it has nothing to hide.
  if (isReviewed === false) return stays("unticked in the review", known.has(inFolder) ? head : known);
  if (!isOwn) {
    if (folder && !folder.listed.has(inFolder)) return stays("ignored");
    if (shown.rootEntries.includes(path.split("/")[0]!)) return travels("beside the repositories");
  }
  const node = [toChoicePath({ kind: "file", path }), folder?.prefix ?? ""].find((each) => shown.tree.has(each));
  if (node) {
    const isTicked = shown.takesChanges && !shown.excluded.has(node) && !liesInExcluded(node, shown.excluded);
    return isTicked ? travels("ticked in the tree") : stays("unticked in the tree");
  }
  // Git has only a pointer to a large file.
  const isLarge = here?.startsWith("link to") === false && head.get(inFolder)?.startsWith("version https://git-lfs");
  if (!shown.changes.has(path)) return isLarge ? travels("large") : stays("unchanged");
  if (isLarge && !folder?.isSubmodule) return travels("large and changed");
  return shown.takesChanges ? travels("changed") : stays("changed, and not taken along");
}

function isExcluded(path: string, { excluded }: ShownProject): boolean {
  return (["file", "directory"] as const).some((kind) => excluded.has(toChoicePath({ kind, path })));
}

/** A file and the folders around it, from the inside out. */
function listPlaces(path: string): string[] {
  const parts = path.split("/");
  return parts.map((_part, index) => parts.slice(0, parts.length - index).join("/"));
}

/** Whether a machine gets the history of a folder. If not, it may still get the files. */
export function bringsHistory(
  folder: WorkingFolder,
  { folders, shown }: Pick<SentProject, "folders" | "shown">,
): boolean {
  const outer = folder.isSubmodule && findOuterFolder(folder, folders);
  return outer ? bringsHistory(outer, { folders, shown }) : shown.repoPrefixes.includes(folder.prefix);
}

export function findOuterFolder({ prefix }: WorkingFolder, folders: readonly WorkingFolder[]) {
  return folders.find((each) => each.prefix !== prefix && prefix.startsWith(each.prefix));
}

/** Whether a folder's stashes stay here, because they hold what the person has left out. */
export function doStashesStay({ head, prefix, stashed }: WorkingFolder, shown: ShownProject): boolean {
  return stashed.some((content) => {
    const path = /\/work\/app\/(.*) tok/.exec(content)?.[1] ?? "";
    return isLeftOut(path, !head.has(path.slice(prefix.length)), shown);
  });
}

/** Whether the person has left a file out, which then mustn't travel in a stash either. */
function isLeftOut(path: string, isNew: boolean, { excluded, reviewed, takesChanges }: ShownProject): boolean {
  const [file, folder] = (["file", "directory"] as const).map((kind) => toChoicePath({ kind, path })) as [
    string,
    string,
  ];
  // A stashed new file may have the path of a folder that exists now.
  const isNewLeftOut = isNew && (excluded.has(folder) || liesInExcluded(file, excluded));
  return !takesChanges || reviewed.get(path) === false || excluded.has(file) || isNewLeftOut;
}
