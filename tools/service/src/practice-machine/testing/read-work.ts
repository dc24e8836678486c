import { execFileSync } from "node:child_process";
import { existsSync, lstatSync, readdirSync, readFileSync, readlinkSync } from "node:fs";
import { join, relative } from "node:path";
import { gitEnvironment } from "@orvane/init-prep/git/start-command";

/** The files and links below a folder, by their paths from there, without what git and the client keep for themselves. */
export function readFiles(root: string): Map<string, string> {
  const files = new Map<string, string>();
  for (const entry of readdirSync(root, { recursive: true, withFileTypes: true })) {
    const place = join(entry.parentPath, entry.name);
    const path = relative(root, place);
    if (entry.isDirectory() || /(^|\/)\.(git|forgebay)(\/|$)/.test(path)) continue;
    files.set(path, entry.isSymbolicLink() ? `link to ${readlinkSync(place)}` : readFileSync(place, "utf8"));
  }
  return files;
}

/** What git says of one working folder. Paths begin there. */
export interface WorkingFolder {
  /** Ends with "/", but for the project's own. */
  prefix: string;
  isSubmodule: boolean;
  /** Both without what a sparse checkout leaves out. */
  head: ReadonlyMap<string, string>;
  index: ReadonlyMap<string, string>;
  /** Neither ignored nor in a repository of their own. */
  listed: ReadonlySet<string>;
  /** All contents to which its branches and its HEAD lead. */
  committed: readonly string[];
  /** Those that only its stashes have. */
  stashed: readonly string[];
  /** Those that only its other reflogs still name. */
  forgotten: readonly string[];
}

/** Those of a project, the innermost first. */
export function readWorkingFolders(projectRoot: string): WorkingFolder[] {
  const marks = readdirSync(projectRoot, { recursive: true }).filter((path) => /(^|\/)\.git$/.test(String(path)));
  const folders = marks.map((mark) => readWorkingFolder(projectRoot, String(mark).slice(0, -".git".length)));
  return folders.sort((a, b) => b.prefix.length - a.prefix.length);
}

function readWorkingFolder(projectRoot: string, prefix: string): WorkingFolder {
  const folder = join(projectRoot, prefix);
  const blobs = readBlobs(folder);
  const ask = (...args: string[]) => runGit(folder, args).toString().split("\0").filter(Boolean);
  const leftOut = listLeftOutFolders(folder);
  const readEntries = (entries: string[]) =>
    new Map(
      entries.flatMap((entry) => {
        const [facts = "", path = ""] = entry.split("\t");
        const content = blobs.get(/[0-9a-f]{40}/.exec(facts)![0]);
        const isThere = content !== undefined && !leftOut.some((each) => path.startsWith(each));
        return !isThere ? [] : [[path, facts.startsWith("120000") ? `link to ${content}` : content]];
      }),
    );
  const readObjects = (...commits: string[]) => {
    const ids = runGit(folder, ["rev-list", "--objects", "--no-object-names", ...commits])
      .toString()
      .split("\n");
    return ids.flatMap((id) => blobs.get(id) ?? []);
  };
  const stashes = runGit(folder, ["stash", "list", "--format=%H"]).toString().split("\n").filter(Boolean);
  const branches = ["--exclude=refs/stash", "--all"];
  const committed = readObjects(...branches);
  const stashed = stashes.length > 0 ? readObjects(...stashes, "--not", ...branches) : [];
  const forgotten = readObjects("--reflog", "--not", ...branches, ...stashes);
  return {
    prefix,
    isSubmodule: lstatSync(join(folder, ".git")).isFile(),
    head: readEntries(committed.length > 0 ? ask("ls-tree", "-r", "-z", "HEAD") : []),
    index: readEntries(ask("ls-files", "--stage", "-z")),
    listed: new Set(ask("ls-files", "--cached", "--others", "--exclude-standard", "-z")),
    committed,
    stashed,
    forgotten,
  };
}

function listLeftOutFolders(folder: string): string[] {
  const patterns = join(folder, ".git/info/sparse-checkout");
  if (!existsSync(patterns)) return [];
  return Array.from(readFileSync(patterns, "utf8").matchAll(/^!\/(.*)$/gm), ([, path]) => path!);
}

/** The contents of all files that a git folder has, wherever they come from, by their ids. */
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
