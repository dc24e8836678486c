import { cp, lstat, mkdir, realpath } from "node:fs/promises";
import { relative, resolve, sep } from "node:path";
import { isAppleDoubleSidecarFile } from "./is-apple-double-sidecar-file.ts";
import { isBehindLink } from "./is-behind-link.ts";
import { listSubmodules, readSubmoduleNames } from "./list-submodules.ts";
import { resolveGitPaths } from "./resolve-git-paths.ts";
import { ignoreExit, runGit } from "./run-command.ts";

const ENTRIES = ["config", "config.worktree", "packed-refs", "info", "logs", "modules", "hooks"] as const;
type Entry = (typeof ENTRIES)[number];

/** Exit codes of `git config`. */
const NOT_FOUND = 1;
const NOTHING_TO_REMOVE = 5;

/** Copies what the machine needs of a repository's git directory besides the commits. */
export async function copyRepositoryGitMetadata({
  repoRoot,
  metadataRoot,
}: {
  repoRoot: string;
  metadataRoot: string;
}): Promise<void> {
  await mkdir(metadataRoot, { recursive: true, mode: 0o700 });
  const sources = await resolveGitPaths(repoRoot, ENTRIES);
  for (const [index, entry] of ENTRIES.entries()) {
    const source = sources[index]!;
    if (!(await exists(source)) || (entry === "hooks" && (await areHooksBorrowed(repoRoot, source)))) continue;
    const copy = resolve(metadataRoot, entry);
    await copyEntry(source, copy, entry);
    // A link's copy leads to the original.
    if (!entry.startsWith("config") || !(await lstat(copy)).isFile()) continue;
    // On the machine the repository lies elsewhere.
    const edit = (...args: string[]) => runGit(repoRoot, ["config", "--file", copy, ...args]);
    const unset = (key: string) => edit("--unset-all", key).catch(ignoreExit(NOTHING_TO_REMOVE));
    await unset("core.worktree");
    await (entry === "config" ? edit("--replace-all", "core.bare", "false") : unset("core.bare"));
  }
  await copyEmbeddedGitDirs(repoRoot, metadataRoot);
}

/** Submodules that were cloned before they were added keep their git directory in their own folder. */
async function copyEmbeddedGitDirs(repoRoot: string, metadataRoot: string): Promise<void> {
  const modulesRoot = resolve(metadataRoot, "modules");
  const names = await readSubmoduleNames(repoRoot);
  for (const { folder, path } of names.size > 0 ? await listSubmodules(repoRoot) : []) {
    const gitDir = resolve(folder, ".git");
    const copy = resolve(modulesRoot, names.get(path) ?? "");
    // The name may lead anywhere, as may a link, also one that has just been copied.
    if (!copy.startsWith(modulesRoot + sep) || isBehindLink(repoRoot, `${path}/.git`)) continue;
    if (isBehindLink(metadataRoot, relative(metadataRoot, `${copy}/HEAD`))) continue;
    if (!(await lstat(gitDir)).isDirectory()) continue;
    await copyEntry(gitDir, copy, "modules");
  }
}

function copyEntry(source: string, copy: string, entry: Entry): Promise<void> {
  return cp(source, copy, {
    recursive: true,
    filter: (path) => shouldCopy(path, entry),
    // Else links would lead to this computer's folders.
    verbatimSymlinks: true,
  });
}

/** Whether the repository itself names a folder elsewhere, which may hold anything of the person's. */
async function areHooksBorrowed(repoRoot: string, hooksPath: string): Promise<boolean> {
  const query = ["config", "--show-scope", "-z", "--get", "core.hooksPath"];
  const answer = await runGit(repoRoot, query).catch(ignoreExit(NOT_FOUND));
  const [scope] = answer?.split("\0") ?? [];
  if (scope !== "local" && scope !== "worktree") return false;
  const [hooks, root] = await Promise.all([realpath(hooksPath).catch(() => ""), realpath(repoRoot)]);
  return !hooks.startsWith(root + sep);
}

async function shouldCopy(path: string, entry: Entry): Promise<boolean> {
  const info = await lstat(path);
  if (info.isDirectory() || info.isSymbolicLink()) return true;
  // Git's own monitor leaves sockets, which can't be copied.
  if (!info.isFile() || (entry === "hooks" && path.endsWith(".sample"))) return false;
  return !(await isAppleDoubleSidecarFile(path));
}

async function exists(path: string): Promise<boolean> {
  return !!(await lstat(path).catch(() => null));
}
