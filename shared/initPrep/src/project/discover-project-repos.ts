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
  existingRepoId: string | null;
  gitDir: string;
  /** Differs from `gitDir` in a linked worktree. */
  gitCommonDir: string;
  linkedWorktree: { mainCheckoutPath: string | null } | null;
}

export interface SkippedRepo {
  relPath: string;
  /** Nested in a repository at the root, or a linked worktree of a repository that is here already or elsewhere. */
  reason: "overlapping" | "linked_worktree";
}

export interface ProjectRepoDiscovery {
  projectRoot: string;
  projectRootIsGitRepo: boolean;
  repos: DiscoveryRepo[];
  skippedRepos: SkippedRepo[];
}

/** Finds the repositories of a project folder: the folder itself, else its direct children. */
export async function discoverProjectRepos(_projectPath: string): Promise<ProjectRepoDiscovery> {
  throw new Error("Not built yet.");
}
