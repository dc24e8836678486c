import { rm } from "node:fs/promises";
import { dirname, join, resolve, sep } from "node:path";
import { findEntry } from "./find-entry.ts";
import { isBehindLink } from "./is-behind-link.ts";
import { readSubmoduleNames } from "./list-submodules.ts";
import { type ModuleOptions, packModule, packModules } from "./pack-module.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { createRecordedCommits } from "./read-recorded-commits.ts";

/** Packs the git directories of a repository's submodules. Gives the paths of those whose stashes stay here. */
export async function packSubmodules({
  gitDirCopy,
  modulesRoot,
  stashes,
  ...options
}: Pick<ModuleOptions, "leftOut" | "repoRoot"> & {
  /** The copy of the repository's own git directory. */
  gitDirCopy: string;
  /** Where git keeps the git directories of most submodules. */
  modulesRoot: string;
  /** The repository's stashes that travel. They may record commits of a submodule. */
  stashes: readonly string[];
}): Promise<string[]> {
  const withoutStashes: string[] = [];
  const onStashesLeftHere = (path: string) => void withoutStashes.push(path);
  const copiesRoot = resolve(gitDirCopy, "modules");
  const takesIndex = options.leftOut !== "uncommitted";
  const readRecorded = createRecordedCommits({ folder: options.repoRoot, others: stashes, takesIndex });
  const moduleOptions = { ...options, onStashesLeftHere, readRecorded };
  if (findEntry(modulesRoot)?.isDirectory()) await packModules(modulesRoot, copiesRoot, moduleOptions);
  await packEmbeddedGitDirs(options.repoRoot, copiesRoot, moduleOptions);
  return withoutStashes;
}

/** Packs submodules, at any depth, that were cloned before they were added: they have their git directory in them. */
async function packEmbeddedGitDirs(folder: string, copiesRoot: string, options: ModuleOptions): Promise<void> {
  const names = await readSubmoduleNames(folder);
  for (const path of names.size > 0 ? (await readIndexFacts(folder)).submodules : []) {
    const gitDir = resolve(folder, path, ".git");
    const copy = resolve(copiesRoot, names.get(path) ?? "");
    // The name may be a path that leads out of the copy, and a link may lead anywhere.
    if (!copy.startsWith(copiesRoot + sep) || isBehindLink(folder, `${path}/.git`)) continue;
    // The name may also lead into another submodule's git directory, whose copied links may lead anywhere.
    if (isInGitDir(copiesRoot, dirname(copy))) continue;
    if (findEntry(gitDir)?.isDirectory()) {
      // There may be a copy of a former submodule with this name.
      if (isGitDir(copy)) await rm(copy, { recursive: true });
      await packModule(gitDir, copy, options);
    }
    const submodule = resolve(folder, path);
    const readRecorded = createRecordedCommits({ folder: submodule });
    await packEmbeddedGitDirs(submodule, resolve(copy, "modules"), { ...options, readRecorded });
  }
}

function isInGitDir(copiesRoot: string, path: string): boolean {
  return isGitDir(path) || (path !== copiesRoot && isInGitDir(copiesRoot, dirname(path)));
}

/** Whether a folder has a "HEAD" file. A "HEAD" folder may be the git directory of a submodule with that name. */
function isGitDir(path: string): boolean {
  return findEntry(join(path, "HEAD"))?.isDirectory() === false;
}
