/*
 * Asks git and the disk about the selected repositories and folders, and turns the answers into
 * lists of names from which the warnings are built. The checks on whole repositories, the search
 * for their working folders and the search for nested repositories run side by side. Unfinished
 * operations and stashes come afterwards, since they are looked up in each working folder found.
 * Answers are matched to their inputs by index, so the names keep the order of the layout.
 */
import { readFileSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { findEntry } from "../git/find-entry.ts";
import { findUnfinishedOperation } from "../git/find-unfinished-operation.ts";
import { readGit } from "../git/inspection-git.ts";
import { isFile } from "../git/is-file.ts";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { doStashesHoldNewFiles } from "../git/read-stashes.ts";
import { readShallowBoundary } from "../git/shallow-history.ts";
import { TRAVELLING_REFERENCES } from "../git/travelling-references.ts";
import { shouldCopyDesktopInitPath } from "../project/copy-rules.ts";
import {
  type DesktopProjectLayout,
  type DesktopProjectLayoutRepo,
  getRepoPathPrefix,
} from "../project/project-layout.ts";
import { buildLeftHereWarnings, createLeftHere, type LeftHere, type LocalPrepWarning, nameRepo } from "./left-here.ts";
import { listWorkingFolders } from "./working-folders.ts";

type Repo = Pick<DesktopProjectLayoutRepo, "displayName" | "relPath" | "repoRoot" | "rootCommit">;

interface Layout extends Pick<DesktopProjectLayout, "missing" | "projectRoot" | "selectedProjectRootEntryRelPaths"> {
  repos: readonly Repo[];
}

/** Warns of what people may expect on the machine but won't get, as far as that is known before a bundle is made. */
export async function findLeftHereWarnings(layout: Layout): Promise<LocalPrepWarning[]> {
  return buildLeftHereWarnings(await findLeftHere(layout));
}

export async function findLeftHere({
  missing,
  projectRoot,
  repos,
  selectedProjectRootEntryRelPaths: entries,
}: Layout): Promise<LeftHere> {
  // `unborn` needs two things: no `rootCommit`, and a commit that `rev-list` finds through the
  // travelling references. A repository without any commits prints nothing there and isn't named.
  // One commit is enough to know, hence `--max-count=1`.
  const [shallow, unborn, encrypted, folders, nested] = await Promise.all([
    findNames(repos, ({ repoRoot }) => readShallowBoundary(repoRoot)),
    findNames(repos, ({ repoRoot, rootCommit }) =>
      rootCommit ? null : readGit(repoRoot, ["rev-list", ...TRAVELLING_REFERENCES, "--max-count=1"]),
    ),
    findNames(repos, ({ repoRoot }) => encryptsFiles(repoRoot)),
    Promise.all(repos.map(listFolders)),
    Promise.all(entries.map((name) => listNestedRepos(projectRoot, name))),
  ]);
  // Kinds that aren't examined here, such as `late` and `gone`, keep their empty lists. They can't
  // be absent: `buildLeftHereWarnings` reads the length of each.
  return {
    ...createLeftHere(),
    ...{ shallow, unborn, encrypted, missing: Object.values(missing).flat() },
    unfinished: folders.flat().flatMap(describeOperation),
    stashedFiles: await findStashedFiles(folders.flat()),
    nested: nested.flat(),
  };
}

/** Whether git-crypt or its like is set up in the repository. */
function encryptsFiles(repoRoot: string): boolean {
  const path = join(locateGitDir(repoRoot).commonDir, "config");
  // The name only has to contain "crypt", in any case: `[filter "git-crypt"]` matches, and so does
  // `[filter "git-crypt-team"]`. Filters set only in the user's global configuration aren't seen.
  return isFile(path) && /\[filter "[\w-]*crypt/i.test(readFileSync(path, "latin1"));
}

interface NamedFolder {
  folder: string;
  name: string;
}

/** The working folders of the repository and its submodules. */
async function listFolders(repo: Repo): Promise<NamedFolder[]> {
  const folders = await listWorkingFolders(repo.repoRoot);
  // The repository's own folder has an empty prefix and takes the repository's name. For a
  // submodule, the final "/" is cut off: `dist/` in the repository `shop` becomes `shop/dist`.
  return folders
    .filter(({ kind }) => kind !== "plain")
    .map(({ folder, prefix }) => ({
      folder,
      name: prefix ? getRepoPathPrefix(repo) + prefix.slice(0, -1) : nameRepo(repo),
    }));
}

/**
 * Gives a list of one or none, so that `flatMap` drops the folders where nothing is unfinished.
 */
function describeOperation({ folder, name }: NamedFolder): string[] {
  const operation = findUnfinishedOperation(folder);
  return operation ? [`${operation} in ${name}`] : [];
}

async function findStashedFiles(folders: readonly NamedFolder[]): Promise<string[]> {
  const answers = await Promise.all(folders.map(({ folder }) => doStashesHoldNewFiles(folder)));
  return folders.filter((_folder, index) => answers[index]).map(({ name }) => name);
}

/** Finds the repositories directly in a folder that travels as it is. Deeper ones are only found when it is copied. */
async function listNestedRepos(projectRoot: string, name: string): Promise<string[]> {
  const folder = join(projectRoot, name);
  if (!findEntry(folder)?.isDirectory()) return [];
  // If the folder can't be read, packing reports why.
  const children = await readdir(folder).catch(() => []);
  // Any `.git` entry counts, be it a folder or the file that a linked worktree has.
  const repos = children.filter((child) => findEntry(join(folder, child, ".git")));
  const travels = (child: string) =>
    shouldCopyDesktopInitPath({ candidatePath: join(folder, child), sourceRoot: projectRoot });
  // A repository that the copy rules keep out doesn't travel at all, so it isn't named here.
  const answers = await Promise.all(repos.map(travels));
  return repos.filter((_repo, index) => answers[index]).map((child) => `${name}/${child}`);
}

/**
 * Names the repositories whose answer is truthy, so a test may return text, a boolean or null. If
 * one test rejects, the whole call does.
 */
async function findNames(repos: readonly Repo[], test: (repo: Repo) => unknown): Promise<string[]> {
  const answers = await Promise.all(repos.map(test));
  return repos.filter((_repo, index) => answers[index]).map(nameRepo);
}
