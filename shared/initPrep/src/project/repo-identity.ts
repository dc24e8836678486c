import { basename } from "node:path";
import { isRecord, readText } from "@orvane/forgebay-core/read-value";
import { isProjectId } from "@orvane/forgebay-core/state-directory";
import { normalizeForkStartupBranchName } from "../git/fork-startup-script.ts";
import { normalizeGitRemoteUrl, withoutUrlCredentials } from "./git-remote-url.ts";

/** Identifies a project in every request. */
export interface RepoIdentity {
  /** The project's folder, whether or not it is itself a repository. */
  repoRoot: string;
  /** A plain folder name: the client keeps the project's state in a folder of this name. */
  projectId: string;
  alias: string;
  folderName: string;
  origin: string | null;
  originDefaultBranch: string | null;
  normalizedOrigin: string | null;
  fingerprint: string;
}

export function normalizeRepo(value: unknown): RepoIdentity {
  if (!isRecord(value)) throw new Error("Desktop local prep requires a repo.");
  const [repoRoot, projectId, alias] = [readText(value.repoRoot), readText(value.projectId), readText(value.alias)];
  if (!repoRoot || !isProjectId(projectId) || !alias) throw new Error("Desktop local prep repo is incomplete.");
  const origin = withoutUrlCredentials(readText(value.origin)) || null;
  return {
    repoRoot,
    projectId,
    alias,
    folderName: readText(value.folderName) || basename(repoRoot),
    origin,
    originDefaultBranch: normalizeForkStartupBranchName(readText(value.originDefaultBranch)),
    normalizedOrigin: readText(value.normalizedOrigin) || (origin && normalizeGitRemoteUrl(origin)),
    fingerprint: readText(value.fingerprint) || projectId,
  };
}
