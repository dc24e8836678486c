import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import { type GitRemoteHost, parseGitRemoteHost } from "./parse-git-remote-host.ts";

/** How a machine reaches the Git host of a repository, or of the project's repositories. */
export interface RepoSshSetup extends GitRemoteHost {
  status: "enabled" | "skipped";
  /** Whether the machine is to use the SSH address in place of an http or https origin. */
  convertHttpsOriginToSsh: boolean;
  /** The repositories to reach by SSH. Only in a project's setup. */
  targets?: RepoSshTarget[];
  localVerificationStatus: "failed" | "not_required" | "pending" | "verified";
  publicKeyPath: string | null;
  privateKeyBundlePath: string | null;
}

export interface RepoSshTarget extends GitRemoteHost {
  relPath: string;
  convertHttpsOriginToSsh: boolean;
}

export function buildSkippedRepoSshSetup({ origin }: { origin: string | null }): RepoSshSetup {
  return {
    status: "skipped",
    ...parseGitRemoteHost(origin),
    convertHttpsOriginToSsh: false,
    localVerificationStatus: "not_required",
    publicKeyPath: null,
    privateKeyBundlePath: null,
  };
}

/** The repositories that a person wants to reach by SSH. */
export function resolveRepoSshTargets({
  repositories,
  projectLayout,
}: {
  repositories: readonly { path: string; convertHttpsOriginToSsh?: unknown }[];
  projectLayout: Pick<DesktopProjectLayout, "repos">;
}): RepoSshTarget[] {
  return repositories
    .map(({ path, convertHttpsOriginToSsh }) => {
      const repo = projectLayout.repos.find(({ relPath }) => relPath === path);
      if (!repo) throw new Error(`Choose a selected project repository for SSH setup: ${path}.`);
      const target = describeRepoSshTarget(repo, convertHttpsOriginToSsh === true);
      if (!target.sshRemoteUrl) throw new Error(`Repository ${path} needs a Git remote before SSH setup.`);
      return target;
    })
    .sort((a, b) => a.relPath.localeCompare(b.relPath));
}

/** One repository's part of the project's setup. */
export function buildRepoSshSetupForLayoutRepo({
  layoutRepo,
  repoSshSetup,
}: {
  layoutRepo: DesktopProjectLayoutRepo;
  repoSshSetup: RepoSshSetup | null;
}): RepoSshSetup {
  const target = repoSshSetup?.status === "enabled" ? findTarget(layoutRepo, repoSshSetup) : null;
  if (!repoSshSetup || !target) return buildSkippedRepoSshSetup(layoutRepo);
  const { targets: _targets, ...setup } = repoSshSetup;
  const { relPath: _relPath, ...access } = target;
  return { ...setup, ...access };
}

function findTarget(repo: DesktopProjectLayoutRepo, setup: RepoSshSetup): RepoSshTarget | undefined {
  if (setup.targets) return setup.targets.find(({ relPath }) => relPath === repo.relPath);
  const target = describeRepoSshTarget(repo, setup.convertHttpsOriginToSsh);
  return target.sshRemoteUrl && target.host === setup.host ? target : undefined;
}

/** `convertHttpsOriginToSsh` is set only if the person wants that, and the origin is an http or https URL. */
export function describeRepoSshTarget(
  { relPath, origin }: Pick<DesktopProjectLayoutRepo, "origin" | "relPath">,
  convertsHttps: boolean,
): RepoSshTarget {
  const convertHttpsOriginToSsh = convertsHttps && /^https?:\/\//i.test(origin ?? "");
  return { relPath, ...parseGitRemoteHost(origin), convertHttpsOriginToSsh };
}
