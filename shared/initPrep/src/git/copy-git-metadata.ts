import { mkdir, realpath, rm, writeFile } from "node:fs/promises";
import { dirname, resolve, sep } from "node:path";
import { adaptDrivers } from "./adapt-drivers.ts";
import { adaptSettings } from "./adapt-settings.ts";
import { copyGitEntry } from "./copy-git-entry.ts";
import { findEntry } from "./find-entry.ts";
import { readGit } from "./inspection-git.ts";
import { keepReferences } from "./keep-references.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { packSubmodules } from "./pack-submodules.ts";
import type { LeftOut } from "./read-stashes.ts";
import { resolveGitPaths } from "./resolve-git-paths.ts";
import { ignoreExit, runGit } from "./run-command.ts";
import { isTravellingReference } from "./travelling-references.ts";

const ENTRIES = ["config", "config.worktree", "packed-refs", "info", "logs", "hooks"];
/** Files that name commits. If those commits are missing, git treats the files as damaged. */
const NAMES_OF_COMMITS = ["packed-refs", "logs"];

/** The exit code of `git config` if the setting is missing. */
const NOT_FOUND = 1;

/**
 * Copies what the machine needs of a repository's git directory besides the commits. Returns the paths of the
 * submodules whose stashes stay here, as they contain files that mustn't travel.
 */
export async function copyRepositoryGitMetadata({
  leftOut = null,
  metadataRoot,
  repoRoot,
  stashes = [],
}: {
  leftOut?: LeftOut;
  metadataRoot: string;
  repoRoot: string;
  /** The stashes that travel. Null if no commits travel. */
  stashes?: readonly string[] | null;
}): Promise<string[]> {
  await mkdir(metadataRoot, { recursive: true, mode: 0o700 });
  const [modulesRoot = "", ...sources] = await resolveGitPaths(repoRoot, ["modules", ...ENTRIES]);
  for (const [index, entry] of ENTRIES.entries()) {
    const source = sources[index]!;
    if (!stashes && NAMES_OF_COMMITS.includes(entry)) continue;
    if (!findEntry(source) || (entry === "hooks" && !(await doHooksTravel(repoRoot, source)))) continue;
    const copy = resolve(metadataRoot, entry);
    await copyGitEntry(source, copy);
    if (entry.startsWith("config")) await adaptSettings(copy, repoRoot);
  }
  await adaptDrivers(metadataRoot, ...sources.filter((_source, index) => ENTRIES[index]!.startsWith("config")));
  if (stashes && findEntry(resolve(locateGitDir(repoRoot).commonDir, "reftable"))) {
    await writeStashLog(repoRoot, resolve(metadataRoot, "logs"));
  }
  keepReferences(metadataRoot, (name) => isTravellingReference(name, stashes ?? []));
  return packSubmodules({ gitDirCopy: metadataRoot, leftOut, modulesRoot, repoRoot, stashes: stashes ?? [] });
}

/** Writes the reflog that lists the stashes, since a repository with a reftable has no such file to copy. */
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
  // `logs` may have been copied as a symlink.
  await rm(logsRoot, { recursive: true, force: true });
  await mkdir(resolve(logsRoot, "refs"), { recursive: true, mode: 0o700 });
  if (lines.length > 0) await writeFile(resolve(logsRoot, "refs/stash"), lines.join(""), { mode: 0o600 });
}

/**
 * Hooks travel from the git directory, or from the folder that the person's own settings name. Those in the working
 * folder travel with its other files. A folder elsewhere that the repository's settings name stays here: it may hold
 * any of the person's files.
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
