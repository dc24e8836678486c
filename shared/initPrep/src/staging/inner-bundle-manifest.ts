import type { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { InnerBundleProjectRepo } from "../bundle/create-project-repo-payloads.ts";
import type { GitSigningDecision } from "../git-access/git-signing-decision.ts";
import type { RepoSshSetup } from "../git-access/repo-ssh-setup.ts";

/** The first file that a machine reads of a bundle: it names the others, by their paths from the bundle's root. */
export interface InnerBundleManifest {
  version: typeof DESKTOP_INIT_CONTRACT_VERSION;
  projectId: string;
  projectRootName: string;
  /** A path on this computer, as is `localRepoRoot`. */
  localProjectRoot: string;
  projectRootIsGitRepo: boolean;
  /** At least one. */
  projectRepos: InnerBundleProjectRepo[];
  /**
   * This field and the next two are from when projects had one repository. It equals `projectRootName`; the other two
   * describe the first repository.
   */
  repoRootName: string;
  localRepoRoot: string;
  repoHead: InnerBundleProjectRepo["repoHead"];
  includeDirtyChanges: boolean;
  includeUntrackedArchives: boolean;
  includeDatabaseDumps: boolean;
  repoSshSetup: Omit<RepoSshSetup, "targets">;
  gitSigningSetup: GitSigningDecision | null;
  setupPlanPath: string;
  setupArtifactsManifestPath: string;
  /** The first repository's manifest. Each entry of `projectRepos` names its own. */
  lfsWorktreeManifestPath: string | null;
  databaseManifestPath: string | null;
  includeAgentConfig: boolean;
  agentConfigManifestPath: string | null;
  includeAgentThreadHistory: boolean;
  agentThreadHistoryManifestPath: string | null;
  forgebayAccessPublicKeyPath: string;
}
