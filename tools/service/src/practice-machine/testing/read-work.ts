import { execFileSync } from "node:child_process";
import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join } from "node:path";
import { gitEnvironment } from "@orvane/init-prep/git/start-command";

/** The files and links below a folder, by their relative paths, without what git and the client keep for themselves. */
export function readFiles(root: string): Map<string, string> {
  const paths = listPaths(root).filter((path) => !/(^|\/)\.(git|forgebay)(\/|$)|\/$/.test(path));
  return new Map(paths.map((path) => [path, readEntry(join(root, path))]));
}

function readEntry(path: string): string {
  const type = lstatSync(path);
  if (type.isSymbolicLink()) return `link to ${readlinkSync(path)}`;
  return (type.mode & 0o100 ? "runnable " : "") + readFileSync(path, "utf8");
}

/** All that lies below a folder. The paths of folders end with "/". */
export function listPaths(root: string, folder = ""): string[] {
  return readdirSync(join(root, folder), { withFileTypes: true }).flatMap((entry) => {
    const path = folder + entry.name;
    return entry.isDirectory() ? [`${path}/`, ...listPaths(root, `${path}/`)] : path;
  });
}

/** The prefixes with which `readEntry` marks the content of special files, by git's modes. */
const KINDS: Readonly<Record<string, string>> = { "100755": "runnable ", "120000": "link to " };

/** The state of one working folder, as git reports it. Paths are relative to it. */
export interface WorkingFolder {
  /** Ends with "/". Empty for the project's own folder. */
  prefix: string;
  isSubmodule: boolean;
  head: ReadonlyMap<string, string>;
  index: ReadonlyMap<string, string>;
  /** The folders that a sparse checkout leaves out, such as "src/". */
  leftOutFolders: readonly string[];
  /** Files that are neither ignored nor in a repository of their own. */
  listed: ReadonlySet<string>;
  /** The contents of all files that can be reached from its branches, tags and HEAD. */
  committed: readonly string[];
  /** The contents of files that only the folder's stashes have. */
  stashed: readonly string[];
  /** Whether some of the stashed files were untracked. */
  areNewStashed: boolean;
  /** The contents of commits that only the outer repository records, by the place where it records them. */
  recorded: Record<keyof RecordedCommits, readonly string[]>;
}

/** The submodules' commits that a repository records. */
interface RecordedCommits {
  committed: readonly string[];
  staged: readonly string[];
  stashed: readonly string[];
}

/** The history that people know of, without stashes and reflogs. */
const BRANCHES = ["--ignore-missing", "--branches", "--tags", "--remotes", "HEAD"];

/** A project's working folders, the innermost first. */
export function readWorkingFolders(projectRoot: string): WorkingFolder[] {
  const marks = listPaths(projectRoot).filter((path) => /(^|\/)\.git\/?$/.test(path));
  const prefixes = marks.map((mark) => mark.replace(/\.git\/?$/, "")).sort((a, b) => b.length - a.length);
  return prefixes.map((prefix) => {
    const outer = prefixes.find((each) => each !== prefix && prefix.startsWith(each));
    const names = outer === undefined ? null : join(projectRoot, outer, ".gitmodules");
    const line = `\tpath = ${prefix.slice(outer?.length, -1)}\n`;
    const isSubmodule = !!names && existsSync(names) && readFileSync(names, "utf8").includes(line);
    const recorded = isSubmodule ? listRecorded(join(projectRoot, outer!)) : { committed: [], staged: [], stashed: [] };
    return { ...readWorkingFolder(projectRoot, prefix, recorded), isSubmodule };
  });
}

function listRecorded(folder: string): RecordedCommits {
  const list = (...args: string[]) => runGit(folder, args).toString();
  const findCommits = (entries: string) => entries.match(/(?<=^160000 (?:commit )?)\w+/gm) ?? [];
  const findInTrees = (...starts: string[]) => {
    const commits = list("rev-list", ...starts, "--")
      .split("\n")
      .filter(Boolean);
    return commits.flatMap((commit) => findCommits(list("ls-tree", "-r", "--full-tree", commit)));
  };
  const stashes = list("stash", "list", "--format=%H").split("\n").filter(Boolean);
  const committed = findInTrees(...BRANCHES);
  const leaveCommitted = (commits: string[]) => commits.filter((commit) => !committed.includes(commit));
  return {
    committed,
    staged: leaveCommitted(findCommits(list("ls-files", "--stage", ":/"))),
    stashed: stashes.length > 0 ? leaveCommitted(findInTrees(...stashes, "--not", ...BRANCHES)) : [],
  };
}

function readWorkingFolder(
  projectRoot: string,
  prefix: string,
  recorded: RecordedCommits,
): Omit<WorkingFolder, "isSubmodule"> {
  const folder = join(projectRoot, prefix);
  const blobs = readBlobs(folder);
  const ask = (...args: string[]) => runGit(folder, args).toString().split("\0").filter(Boolean);
  const readEntries = (entries: string[]) =>
    new Map(
      entries.flatMap((entry) => {
        const [, facts = "", path = ""] = /^(.*?)\t(.*)$/s.exec(entry)!;
        const content = blobs.get(/[0-9a-f]{40}/.exec(facts)![0]);
        return content === undefined ? [] : [[path, (KINDS[facts.slice(0, 6)] ?? "") + content]];
      }),
    );
  const readObjects = (...commits: string[]) => {
    const ids = runGit(folder, ["rev-list", "--objects", "--no-object-names", ...commits, "--"])
      .toString()
      .split("\n");
    return ids.flatMap((id) => blobs.get(id) ?? []);
  };
  const entries = runGit(folder, ["stash", "list", "--format=%H %P"]).toString().split("\n").filter(Boolean);
  const stashes = entries.map((entry) => entry.split(" ")[0]!);
  const newFiles = entries.flatMap((entry) => entry.split(" ")[3] ?? []);
  const committed = readObjects(...BRANCHES);
  // Despite `--not`, git also lists some contents that other commits of the branches have.
  const known = new Set(committed);
  const readNew = (...commits: string[]) =>
    readObjects(...commits, "--not", ...BRANCHES).filter((content) => !known.has(content));
  const stashed = stashes.length > 0 ? readNew(...stashes) : [];
  const readOthers = (commits: readonly string[]) =>
    // `--ignore-missing`: some of the commits belong to other submodules.
    commits.length > 0 ? readNew("--ignore-missing", ...commits) : [];
  return {
    prefix,
    head: readEntries(committed.length > 0 ? ask("ls-tree", "-r", "-z", "HEAD") : []),
    index: readEntries(ask("ls-files", "--stage", "-z")),
    listed: new Set(ask("ls-files", "--cached", "--others", "--exclude-standard", "-z")),
    leftOutFolders: listLeftOutFolders(folder),
    committed,
    stashed,
    areNewStashed: newFiles.some((commit) => ask("ls-tree", "-z", commit).length > 0),
    recorded: {
      committed: readOthers(recorded.committed),
      staged: readOthers(recorded.staged),
      stashed: readOthers(recorded.stashed),
    },
  };
}

function listLeftOutFolders(folder: string): string[] {
  const patterns = join(folder, ".git/info/sparse-checkout");
  if (!existsSync(patterns)) return [];
  return Array.from(readFileSync(patterns, "utf8").matchAll(/^!\/(.*)$/gm), ([, path]) => path!);
}

/** All file contents in a repository's object database, by id, even those that no reference leads to. */
export function readBlobs(folder: string): Map<string, string> {
  const objects = runGit(folder, ["cat-file", "--batch", "--batch-all-objects"]);
  const blobs = new Map<string, string>();
  for (let start = 0; start < objects.length; ) {
    const contentStart = objects.indexOf("\n", start) + 1;
    const [id = "", type, size] = objects.toString("latin1", start, contentStart).split(" ");
    const end = contentStart + Number(size);
    if (type === "blob") blobs.set(id, objects.toString("utf8", contentStart, end));
    start = end + 1;
  }
  return blobs;
}

function runGit(folder: string, args: string[]): Buffer {
  return execFileSync("git", args, { cwd: folder, env: gitEnvironment(), maxBuffer: 2 ** 26 });
}
