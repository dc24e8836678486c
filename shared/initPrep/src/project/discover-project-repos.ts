import { readdir } from "node:fs/promises";
import { basename, join, resolve } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isProjectId } from "@orvane/forgebay-core/state-directory";
import { readGit } from "../git/inspection-git.ts";
import { resolveCheckoutConfig } from "../git/locate-git-dir.ts";
import { readSymbolicRef } from "../git/read-symbolic-ref.ts";
import { assertGitRuns, UnusableGitError } from "../git/unusable-git-error.ts";
import { toGitSpelling } from "./copy-rules.ts";
import { type Checkout, findCheckout } from "./find-checkout.ts";
import { withoutUrlCredentials } from "./git-remote-url.ts";
import { readLocalGitConfigs } from "./local-git-config.ts";
import { mapInParallel } from "./map-in-parallel.ts";
import { createPersonalNameTest, type PersonalPlaces } from "./personal-places.ts";
import { readGitRootProjectId } from "./project-root-marker.ts";

/** A repository found in a project folder. */
export interface DiscoveryRepo extends Omit<Checkout, "wholeHistoryHead"> {
  /** From the project's root, with "/"; "." for the root itself. */
  relPath: string;
  absolutePath: string;
  displayName: string;
  /** Without the credentials that an http address may carry. */
  origin: string | null;
  /** Null without commits, or if git fails to find it. */
  rootCommit: string | null;
  defaultBranch: string | null;
  /** The ids in the checkout's own git config. A linked worktree doesn't take over those of its main checkout. */
  existingProjectId: string | null;
  existingRepoId: string | null;
  linkedWorktree: { mainCheckoutPath: string | null } | null;
  /** Keys, passwords or sessions may lie in its folder. What could hold them travels only if the person says so. */
  isPersonal: boolean;
}

export interface SkippedRepo {
  relPath: string;
  /**
   * `overlapping`: lies in the repository at the project's root. `linked_worktree`: its main checkout has everything.
   * `unreadable`: git can't use it.
   */
  reason: (typeof SKIP_REASONS)[number];
  /** Why git can't use the repository. */
  detail?: string;
}

export const SKIP_REASONS = ["overlapping", "linked_worktree", "unreadable"] as const;

export interface ProjectRepoDiscovery {
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  repos: DiscoveryRepo[];
  skippedRepos: SkippedRepo[];
}

/** Children that never count as repositories. */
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

type FoundCheckout = Checkout & Pick<DiscoveryRepo, "absolutePath" | "relPath">;

/** Finds the repository at a project's root, or else those in its child folders. Throws if git can't use the root's. */
export async function discoverProjectRepos(
  projectPath: string,
  places: PersonalPlaces = {},
): Promise<ProjectRepoDiscovery> {
  const projectRoot = resolve(projectPath);
  const names = await listChildFolders(projectRoot);
  const [root, ...children] = await mapInParallel([".", ...names], (relPath) => examineFolder(projectRoot, relPath));
  const found = children.filter((child) => child !== null);
  if ([root, ...found].some((finding) => finding && !isCheckout(finding))) await assertGitRuns();
  if (root && !isCheckout(root)) throw createUnreadableError(root);

  const checkouts = root ? [root] : found.filter(isCheckout).filter((child) => !isLinkedWorktree(child));
  return {
    projectRoot,
    projectRootIsGitRepo: !!root,
    repos: await describeRepos(checkouts, await createPersonalNameTest(projectRoot, places)),
    skippedRepos: found
      .filter((child) => !checkouts.some(({ relPath }) => relPath === child.relPath))
      .map((child) => {
        if (root) return { relPath: child.relPath, reason: "overlapping" };
        return isCheckout(child) ? { relPath: child.relPath, reason: "linked_worktree" } : child;
      }),
  };
}

/** Throws if git can't use one of these repositories (by default, any): it would be missing without notice. */
export function assertReposReadable({ skippedRepos }: ProjectRepoDiscovery, relPaths?: readonly string[]): void {
  const unreadable = skippedRepos.filter(({ reason }) => reason === "unreadable");
  const repo = unreadable.find(({ relPath }) => !relPaths || relPaths.includes(relPath));
  if (repo) throw createUnreadableError(repo);
}

function createUnreadableError({ detail = "", relPath }: SkippedRepo): UnusableGitError {
  return new UnusableGitError({
    code: "repo_unreadable",
    summary: relPath === "." ? "Git can't use this repository." : `Git can't use the repository in ${relPath}.`,
    action: "Mend it, then try again.",
    reason: detail,
  });
}

async function examineFolder(projectRoot: string, relPath: string): Promise<FoundCheckout | SkippedRepo | null> {
  const absolutePath = join(projectRoot, relPath);
  try {
    const checkout = await findCheckout(absolutePath);
    return checkout && { ...checkout, absolutePath, relPath };
  } catch (error) {
    return { relPath, reason: "unreadable", detail: errorMessage(error) };
  }
}

function isCheckout(finding: FoundCheckout | SkippedRepo): finding is FoundCheckout {
  return "gitDir" in finding;
}

function isLinkedWorktree({ gitCommonDir, gitDir }: Checkout): boolean {
  return gitDir !== gitCommonDir;
}

async function listChildFolders(projectRoot: string): Promise<string[]> {
  const entries = await readdir(projectRoot, { withFileTypes: true });
  const ignored: readonly string[] = KNOWN_NON_REPO_CHILD_NAMES;
  return entries
    .filter((entry) => entry.isDirectory() && !ignored.includes(entry.name))
    .map((entry) => toGitSpelling(entry.name))
    .sort((a, b) => a.localeCompare(b));
}

async function describeRepos(
  checkouts: readonly FoundCheckout[],
  isPersonal: (relPath: string) => Promise<boolean>,
): Promise<DiscoveryRepo[]> {
  const shared = checkouts.map(({ gitCommonDir }) => join(gitCommonDir, "config"));
  const own = checkouts.map(({ gitCommonDir, gitDir }) => resolveCheckoutConfig({ commonDir: gitCommonDir, gitDir }));
  const [settings, histories, personal] = await Promise.all([
    readLocalGitConfigs([...shared, ...own]),
    mapInParallel(checkouts, readHistory),
    Promise.all(checkouts.map(({ relPath }) => isPersonal(relPath))),
  ]);
  return checkouts.map(({ wholeHistoryHead: _, ...checkout }, index) => {
    const [readSetting, readOwnSetting] = [settings[index]!, settings[shared.length + index]!];
    const repoId = readOwnSetting("forgebay.repoId");
    return {
      ...checkout,
      ...histories[index]!,
      displayName: basename(checkout.absolutePath),
      origin: withoutUrlCredentials(readSetting("remote.origin.url") ?? "") || null,
      existingProjectId: readGitRootProjectId(readOwnSetting),
      existingRepoId: isProjectId(repoId) ? repoId : null,
      isPersonal: personal[index]!,
    };
  });
}

async function readHistory(checkout: FoundCheckout) {
  const { absolutePath } = checkout;
  const isLinked = isLinkedWorktree(checkout);
  const [rootCommit, defaultBranch, mainCheckoutPath] = await Promise.all([
    readRootCommit(checkout),
    readDefaultBranch(absolutePath),
    isLinked ? findMainCheckout(absolutePath) : null,
  ]);
  return { rootCommit, defaultBranch, linkedWorktree: isLinked ? { mainCheckoutPath } : null };
}

/** A cache of root commits by the commit of HEAD: for a long history, git takes seconds to find one. */
const rootCommits = new Map<string, string>();

async function readRootCommit({ absolutePath, wholeHistoryHead }: FoundCheckout): Promise<string | null> {
  const known = rootCommits.get(wholeHistoryHead ?? "");
  if (known) return known;
  const rootCommit = await askGit(absolutePath, [
    "rev-list",
    "--max-parents=0",
    "--max-count=1",
    wholeHistoryHead ?? "HEAD",
    // Without this, git fails if a file has the same name as the revision.
    "--",
  ]);
  if (rootCommit && wholeHistoryHead) rootCommits.set(wholeHistoryHead, rootCommit);
  return rootCommit;
}

async function readDefaultBranch(repoRoot: string): Promise<string | null> {
  const remote = "refs/remotes/origin/";
  const branch = await readSymbolicRef(repoRoot, `${remote}HEAD`).catch(() => null);
  return branch?.startsWith(remote) ? branch.slice(remote.length) || null : null;
}

/** Null when the main repository is bare, or if git fails. */
async function findMainCheckout(worktree: string): Promise<string | null> {
  const list = await askGit(worktree, ["worktree", "list", "--porcelain", "-z"]);
  const [main = ""] = list?.split("\0\0") ?? [];
  const fields = main.split("\0");
  if (fields.includes("bare")) return null;
  return fields.find((field) => field.startsWith("worktree "))?.slice("worktree ".length) || null;
}

/** For details that a repository can travel without. Null if git fails, as it may with a very long history. */
function askGit(repoRoot: string, args: readonly string[]): Promise<string | null> {
  return readGit(repoRoot, args).catch(() => null);
}
