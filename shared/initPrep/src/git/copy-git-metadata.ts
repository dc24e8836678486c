import { lstatSync } from "node:fs";
import { mkdir, readFile, realpath, rm, writeFile } from "node:fs/promises";
import { dirname, join, resolve, sep } from "node:path";
import { copyGitEntry } from "./copy-git-entry.ts";
import { dropDiskSettings } from "./drop-disk-settings.ts";
import { findEntry } from "./find-entry.ts";
import { readGit } from "./inspection-git.ts";
import { isBehindLink } from "./is-behind-link.ts";
import { readSubmoduleNames } from "./list-submodules.ts";
import { locateGitDir, resolveCheckoutConfig } from "./locate-git-dir.ts";
import { type ModuleOptions, packModule, packModules } from "./pack-module.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import type { IsLeftOut } from "./read-stashes.ts";
import { resolveGitPaths } from "./resolve-git-paths.ts";
import { ignoreExit, runGit } from "./run-command.ts";

const ENTRIES = ["config", "config.worktree", "packed-refs", "info", "logs", "modules", "hooks"];
/** Without their commits, git takes them for damaged. */
const NAMES_OF_COMMITS = ["packed-refs", "logs"];

/** Say in which form this computer's git keeps branches and worktrees. Others keep them in theirs, and may not know it. */
const STORAGE_SETTINGS = ["extensions.refStorage", "extensions.relativeWorktrees"];

/** Of git-crypt and its like, whose key stays here: git would fail over each encrypted file. After a clone, nobody has them. */
const ENCRYPTION_SETTINGS = "^(diff|filter)\\..*crypt.*\\.";

const PROJECT_ID = "forgebay.projectId";

/** Exit codes of `git config`. */
const NOT_FOUND = 1;
const NOTHING_TO_REMOVE = 5;

/**
 * Copies what the machine needs of a repository's git directory besides the commits. Gives the paths of the submodules whose
 * stashes hold what may not travel.
 */
export async function copyRepositoryGitMetadata({
  hasHistory = true,
  hasStashes = true,
  isLeftOut = null,
  repoRoot,
  metadataRoot,
}: {
  /** Whether the commits travel. */
  hasHistory?: boolean;
  /** Whether their stashes do, too. */
  hasStashes?: boolean;
  /** Null where all may travel. */
  isLeftOut?: IsLeftOut | null;
  repoRoot: string;
  metadataRoot: string;
}): Promise<string[]> {
  await mkdir(metadataRoot, { recursive: true, mode: 0o700 });
  const place = locateGitDir(repoRoot);
  const sources = await resolveGitPaths(repoRoot, ENTRIES);
  const withoutStashes: string[] = [];
  const modules = { isLeftOut, repoRoot, onStashesLeftHere: (path: string) => void withoutStashes.push(path) };
  for (const [index, entry] of ENTRIES.entries()) {
    const source = sources[index]!;
    if (!hasHistory && NAMES_OF_COMMITS.includes(entry)) continue;
    if (!findEntry(source) || (entry === "hooks" && !(await doHooksTravel(repoRoot, source)))) continue;
    const copy = resolve(metadataRoot, entry);
    if (entry === "modules") {
      if (lstatSync(source).isDirectory()) await packModules(source, copy, modules);
      continue;
    }
    await copyGitEntry(source, copy);
    const settings = entry.startsWith("config") ? dropDiskSettings(copy) : null;
    if (settings === null) continue;
    // On the machine the repository lies elsewhere.
    const edit = (...args: string[]) => runGit(repoRoot, ["config", "--file", copy, ...args]);
    const text = settings.toLowerCase();
    // Most have none of them, and git takes a start for each.
    const unset = async (key: string) => {
      const [, name = ""] = key.toLowerCase().split(".");
      if (text.includes(name)) await edit("--unset-all", key).catch(ignoreExit(NOTHING_TO_REMOVE));
    };
    const encryption =
      text.includes("crypt") &&
      (await edit("--name-only", "--get-regexp", ENCRYPTION_SETTINGS).catch(ignoreExit(NOT_FOUND)));
    const keys = encryption ? encryption.split("\n") : [];
    for (const key of ["core.worktree", ...STORAGE_SETTINGS, ...keys]) await unset(key);
    if (entry !== "config") await unset("core.bare");
    else if (text.replace("\tbare = false\n", "").includes("bare")) await edit("--replace-all", "core.bare", "false");
    if (entry !== "config" || place.gitDir === place.commonDir) continue;
    // All worktrees share it, and each is another project.
    const query = ["config", "--file", resolveCheckoutConfig(place), "--get", PROJECT_ID];
    const projectId = await readGit(repoRoot, query);
    await (projectId ? edit("--replace-all", PROJECT_ID, projectId) : unset(PROJECT_ID));
  }
  if (hasHistory && findEntry(resolve(place.commonDir, "reftable"))) {
    await writeStashLog(repoRoot, resolve(metadataRoot, "logs"));
  }
  if (!hasStashes) await removeStashes(metadataRoot);
  await copyEmbeddedGitDirs(repoRoot, metadataRoot, modules);
  return withoutStashes;
}

/** Without the commits, their names would be damage. */
async function removeStashes(metadataRoot: string): Promise<void> {
  // What lies behind a link isn't ours, and doesn't travel.
  if (!isBehindLink(metadataRoot, "logs/refs/stash"))
    await rm(resolve(metadataRoot, "logs/refs/stash"), { force: true });
  const path = resolve(metadataRoot, "packed-refs");
  if (!findEntry(path)?.isFile()) return;
  const names = await readFile(path, "latin1");
  const others = names.replace(/^\w+ refs\/stash\n/m, "");
  if (others !== names) await writeFile(path, others, "latin1");
}

/** The history names only the newest stash. The others are in this log, which a table of references has in it. */
async function writeStashLog(repoRoot: string, logsRoot: string): Promise<void> {
  const query = ["stash", "list", "--no-show-signature", "--date=raw", "--format=%H%x09%gn <%ge>%x09%gD%x09%gs"];
  const stashes = (await readGit(repoRoot, query))?.split("\n").reverse() ?? [];
  let former = "";
  const lines = stashes.map((stash) => {
    const [commit = "", person, name = "", ...message] = stash.split("\t");
    const time = name.slice(name.indexOf("{") + 1, -1);
    const line = `${former || "0".repeat(commit.length)} ${commit} ${person} ${time}\t${message.join(" ")}\n`;
    former = commit;
    return line;
  });
  // A link may stand there.
  await rm(logsRoot, { recursive: true, force: true });
  await mkdir(resolve(logsRoot, "refs"), { recursive: true, mode: 0o700 });
  if (lines.length > 0) await writeFile(resolve(logsRoot, "refs/stash"), lines.join(""), { mode: 0o600 });
}

/** Submodules that were cloned before they were added keep their git directory in their own folder, at any depth. */
async function copyEmbeddedGitDirs(folder: string, gitDirCopy: string, options: ModuleOptions): Promise<void> {
  const modulesRoot = resolve(gitDirCopy, "modules");
  const names = await readSubmoduleNames(folder);
  for (const path of names.size > 0 ? (await readIndexFacts(folder)).submodules : []) {
    const gitDir = resolve(folder, path, ".git");
    const copy = resolve(modulesRoot, names.get(path) ?? "");
    // The name may lead anywhere, as may a link.
    if (!copy.startsWith(modulesRoot + sep) || isBehindLink(folder, `${path}/.git`)) continue;
    // Also into another submodule's git directory, whose copied links lead anywhere.
    if (isInGitDir(modulesRoot, dirname(copy))) continue;
    if (findEntry(gitDir)?.isDirectory()) {
      // The repository may have a former one under this name.
      if (isGitDir(copy)) await rm(copy, { recursive: true });
      await packModule(gitDir, copy, options);
    }
    await copyEmbeddedGitDirs(resolve(folder, path), copy, options);
  }
}

function isInGitDir(modulesRoot: string, path: string): boolean {
  return isGitDir(path) || (path !== modulesRoot && isInGitDir(modulesRoot, dirname(path)));
}

/** A submodule may itself be named "HEAD". */
function isGitDir(path: string): boolean {
  return findEntry(join(path, "HEAD"))?.isDirectory() === false;
}

/**
 * Whether hooks lie in the git directory, or where the person's own settings say. Those in the working folder travel with its other
 * files, and a folder elsewhere that the repository itself names may hold anything of the person's.
 */
async function doHooksTravel(repoRoot: string, hooksPath: string): Promise<boolean> {
  const { commonDir } = locateGitDir(repoRoot);
  const [parent, root] = await Promise.all([realpath(dirname(hooksPath)), realpath(repoRoot)]);
  if (`${parent}${sep}`.startsWith(commonDir + sep)) return true;
  if (`${parent}${sep}`.startsWith(root + sep)) return false;
  const query = ["config", "--show-scope", "-z", "--get", "core.hooksPath"];
  const answer = await runGit(repoRoot, query).catch(ignoreExit(NOT_FOUND));
  const [scope = ""] = answer?.split("\0") ?? [];
  return !["local", "worktree"].includes(scope);
}
