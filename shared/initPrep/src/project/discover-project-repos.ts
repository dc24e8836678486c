import { readdir } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { isProjectId } from "@orvane/forgebay-core/state-directory";
import { readGit } from "../git/inspection-git.ts";
import { readGitPointer } from "../git/locate-git-dir.ts";
import { withoutUrlCredentials } from "./git-remote-url.ts";
import { hasOwnGitDir } from "./has-own-git-dir.ts";
import { readLocalGitConfigs } from "./local-git-config.ts";
import { mapInParallel } from "./map-in-parallel.ts";
import { readGitRootProjectId } from "./project-root-marker.ts";

/** A repository found in a project folder. */
export interface DiscoveryRepo {
  /** From the project's root, with "/"; "." for the root itself. */
  relPath: string;
  absolutePath: string;
  displayName: string;
  /** Without the credentials that an http address may carry. */
  origin: string | null;
  /** Null without commits. */
  rootCommit: string | null;
  defaultBranch: string | null;
  /** The ids that its own settings hold. */
  existingProjectId: string | null;
  existingRepoId: string | null;
  gitDir: string;
  /** Differs from `gitDir` in a linked worktree. */
  gitCommonDir: string;
  linkedWorktree: { mainCheckoutPath: string | null } | null;
}

export interface SkippedRepo {
  relPath: string;
  /** It lies in a repository at the project's root, or is a linked worktree, whose main checkout has everything. */
  reason: "overlapping" | "linked_worktree";
}

export interface ProjectRepoDiscovery {
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  repos: DiscoveryRepo[];
  skippedRepos: SkippedRepo[];
}

/** Children that are never taken for repositories. */
export const KNOWN_NON_REPO_CHILD_NAMES = [
  ".forgebay",
  ".git",
  ".hg",
  ".svn",
  ".DS_Store",
  ".next",
  ".turbo",
  "node_modules",
] as const;

type Checkout = Pick<DiscoveryRepo, "absolutePath" | "gitCommonDir" | "gitDir" | "relPath">;

/** Finds the repositories of a project: the folder itself, else its direct children. */
export async function discoverProjectRepos(projectPath: string): Promise<ProjectRepoDiscovery> {
  const projectRoot = resolve(projectPath);
  const names = await listChildFolders(projectRoot);
  const [root, ...children] = await mapInParallel([".", ...names], (relPath) => findCheckout(projectRoot, relPath));
  const found = children.filter((child) => child !== null);
  const isLinked = ({ gitCommonDir, gitDir }: Checkout) => gitDir !== gitCommonDir;
  return {
    projectRoot,
    projectRootIsGitRepo: !!root,
    repos: await describeRepos(root ? [root] : found.filter((child) => !isLinked(child))),
    skippedRepos: root
      ? found.map(({ relPath }) => ({ relPath, reason: "overlapping" }))
      : found.filter(isLinked).map(({ relPath }) => ({ relPath, reason: "linked_worktree" })),
  };
}

async function listChildFolders(projectRoot: string): Promise<string[]> {
  const entries = await readdir(projectRoot, { withFileTypes: true });
  const ignored: readonly string[] = KNOWN_NON_REPO_CHILD_NAMES;
  return entries
    .filter((entry) => entry.isDirectory() && !ignored.includes(entry.name))
    .map((entry) => entry.name)
    .sort((a, b) => a.localeCompare(b));
}

/** Null unless a repository's top level is exactly this folder. */
async function findCheckout(projectRoot: string, relPath: string): Promise<Checkout | null> {
  const absolutePath = join(projectRoot, relPath);
  if (!(await hasOwnGitDir(absolutePath))) return null;
  const answer = await readGit(absolutePath, ["rev-parse", "--show-toplevel", "--git-dir", "--git-common-dir"]);
  const lines = answer?.split("\n") ?? [];
  // A folder's name may itself hold line ends.
  const topLevel = lines.splice(0, absolutePath.split("\n").length).join("\n");
  const [gitDir, gitCommonDir, ...rest] = lines;
  if (resolve(topLevel) !== absolutePath || !gitDir || !gitCommonDir || rest.length > 0) return null;
  return {
    relPath,
    absolutePath,
    gitDir: resolve(absolutePath, gitDir),
    gitCommonDir: resolve(absolutePath, gitCommonDir),
  };
}

async function describeRepos(checkouts: readonly Checkout[]): Promise<DiscoveryRepo[]> {
  const [settings, histories] = await Promise.all([
    readLocalGitConfigs(checkouts.map(({ gitCommonDir }) => gitCommonDir)),
    mapInParallel(checkouts, readHistory),
  ]);
  return checkouts.map((checkout, index) => {
    const readSetting = settings[index]!;
    const repoId = readSetting("forgebay.repoId");
    return {
      ...checkout,
      ...histories[index]!,
      displayName: basename(checkout.absolutePath),
      origin: withoutUrlCredentials(readSetting("remote.origin.url") ?? "") || null,
      existingProjectId: readGitRootProjectId(readSetting),
      existingRepoId: isProjectId(repoId) ? repoId : null,
    };
  });
}

async function readHistory(checkout: Checkout) {
  const { absolutePath, gitCommonDir, gitDir } = checkout;
  const isLinked = gitDir !== gitCommonDir;
  const [rootCommit, defaultBranch, mainCheckoutPath] = await Promise.all([
    readGit(absolutePath, ["rev-list", "--max-parents=0", "--max-count=1", "HEAD"]),
    readDefaultBranch(checkout),
    isLinked ? findMainCheckout(absolutePath) : null,
  ]);
  return { rootCommit, defaultBranch, linkedWorktree: isLinked ? { mainCheckoutPath } : null };
}

async function readDefaultBranch({ absolutePath, gitCommonDir }: Checkout): Promise<string | null> {
  const remote = "refs/remotes/origin/";
  // Git would say what stands in its file, but takes a start for it. Newer repositories have no such file.
  const branch = (await exists(join(gitCommonDir, "reftable")))
    ? await readGit(absolutePath, ["symbolic-ref", "--quiet", `${remote}HEAD`])
    : (await readGitPointer(join(gitCommonDir, remote, "HEAD")).catch(() => "")).replace(/^ref:\s*/, "");
  return branch?.startsWith(remote) ? branch.slice(remote.length) || null : null;
}

/** Null when the main repository is bare. */
async function findMainCheckout(worktree: string): Promise<string | null> {
  const list = await readGit(worktree, ["worktree", "list", "--porcelain", "-z"]);
  const [main = ""] = list?.split("\0\0") ?? [];
  const fields = main.split("\0");
  if (fields.includes("bare")) return null;
  return fields.find((field) => field.startsWith("worktree "))?.slice("worktree ".length) || null;
}
