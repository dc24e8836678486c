import { readdirSync } from "node:fs";
import { stat } from "node:fs/promises";
import { join, relative, sep } from "node:path";
import type { ForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { resolveDesktopInitEnvStagingDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import {
  createDesktopInitUntrackedExclusionMatcher,
  type UntrackedExclusions,
} from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import { runTogether } from "@orvane/forgebay-core/run-together";
import type { AgentConfigSelection } from "../agent-config/agent-config-selection.ts";
import { createAgentConfigPayloads } from "../agent-config/create-agent-config-payloads.ts";
import {
  type BundleByteCategories,
  buildDesktopInitBundleInventory,
  type DesktopInitBundleInventory,
} from "../bundle/bundle-inventory.ts";
import { copyGlobalGitConfig } from "../bundle/copy-global-git-config.ts";
import { copySetupArtifacts } from "../bundle/copy-setup-artifacts.ts";
import { createProjectRepoPayloads } from "../bundle/create-project-repo-payloads.ts";
import { directorySize } from "../bundle/directory-size.ts";
import { ensureForgebayAccessPublicKey } from "../bundle/ensure-forgebay-access-public-key.ts";
import { findLeftOutFiles } from "../bundle/find-left-out-files.ts";
import { collectRepoScopedSetupArtifactPaths } from "../bundle/list-setup-artifacts.ts";
import type { AgentThreadHistorySelection } from "../conversations/agent-thread-history.ts";
import { createAgentThreadHistoryPayloads } from "../conversations/create-agent-thread-history-payloads.ts";
import type { DirtyWorktreeState } from "../git/path-preview.ts";
import type { GitSigningDecision } from "../git-access/git-signing-decision.ts";
import { buildSkippedRepoSshSetup, type RepoSshSetup } from "../git-access/repo-ssh-setup.ts";
import { stageDesktopGitSigningPayload } from "../git-access/stage-git-signing-payload.ts";
import type { LocalWork } from "../local-work/local-work.ts";
import type { ReviewedFiles } from "../plan/reviewed-files.ts";
import type { SetupPlan } from "../plan/setup-plan.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { SelectedAgents } from "../selection/remote-preflight.ts";
import { buildRemoteSetupPlan } from "./build-remote-setup-plan.ts";
import { stageRepoSshSetup } from "./stage-repo-ssh-setup.ts";

/** Plain data, as is the result: both are passed between threads. */
export interface ProjectFilesOptions {
  accountScope: ForgebayAccountScope | null;
  homeDir: string;
  repo: Pick<RepoIdentity, "folderName" | "origin" | "projectId">;
  projectLayout: DesktopProjectLayout;
  /** Setup files from outside the project travel only if this plan names them. */
  approvedSetupPlan: SetupPlan;
  /** The plan that the review showed, from which the person has chosen. */
  reviewedSetupPlan: SetupPlan;
  reviewedFiles?: ReviewedFiles;
  dirtyWorktree: Pick<DirtyWorktreeState, "copyLocalChanges"> & {
    copyUntrackedIndependently: boolean;
    localWork?: LocalWork;
  };
  addedFiles?: readonly string[];
  includeUntrackedArchives: boolean;
  untrackedExclusions: UntrackedExclusions | null;
  /** Whether the machine gets an SSH key for Git hosts. Null while the person hasn't decided, which counts as no. */
  repoSshSetup: RepoSshSetup | null;
  gitSigningSetup: GitSigningDecision | null;
  gitSigningEnv: NodeJS.ProcessEnv;
  agentConfig: Readonly<JsonRecord> | null;
  agentConfigSelection: AgentConfigSelection | null;
  agentThreadHistory: Readonly<JsonRecord> | null;
  agentThreadHistorySelection: AgentThreadHistorySelection | null;
  selectedAgents: SelectedAgents;
  /** The folder in which the bundle is made. */
  stagingRoot: string;
}

export type StagedProjectFiles = Awaited<ReturnType<typeof stageProjectFiles>>;

/** Stages everything that a machine gets but the databases. Paths in the result begin at the bundle's root. */
export async function stageProjectFiles(options: ProjectFilesOptions) {
  const { accountScope, homeDir, projectLayout, repo, stagingRoot } = options;
  const place = { accountScope, homeDir, stagingRoot };

  // Comes first: each repository's payload says how the machine reaches its host and signs commits.
  const { repoSshSetup } = await stageRepoSshSetup({
    ...place,
    repoSshSetup: options.repoSshSetup ?? buildSkippedRepoSshSetup(repo),
  });
  const gitSigningSetup = await stageDesktopGitSigningPayload({
    ...place,
    env: options.gitSigningEnv,
    gitSigningSetup: options.gitSigningSetup,
  });
  const [project, globalGitConfigBytes, agentConfig, agentThreadHistory] = await runTogether(
    () => stageRepositories({ ...options, gitSigningSetup, repoSshSetup }),
    () => copyGlobalGitConfig(place),
    () => createAgentConfigPayloads({ ...options, localRepoRoot: projectLayout.projectRoot }),
    () => createAgentThreadHistoryPayloads(options),
    () => ensureForgebayAccessPublicKey(place),
  );
  const { projectRepos, repoPayloads, setupArtifacts, setupPlanSizeBytes } = project;

  const categories: BundleByteCategories = {
    committedGitBytes: repoPayloads.committedGitBytes,
    gitMetadataBytes: repoPayloads.gitMetadataBytes + globalGitConfigBytes,
    lfsWorktreeBytes: repoPayloads.lfsWorktree.sizeBytes,
    dirtyChangesBytes: repoPayloads.dirtyChangesBytes,
    untrackedArchiveBytes: repoPayloads.untrackedArchiveBytes,
    setupArtifactsBytes: setupArtifacts.sizeBytes + setupPlanSizeBytes,
    databaseDumpBytes: 0,
    agentConfigBytes: agentConfig.sizeBytes,
    agentThreadHistoryBytes: agentThreadHistory.sizeBytes,
  };
  const inventory: DesktopInitBundleInventory = buildDesktopInitBundleInventory({
    agentConfig,
    agentThreadHistory,
    categories,
    database: { inventoryAccumulator: null, inventoryLeaves: [] },
    globalGitConfigBytes,
    repoPayloads,
    setupArtifacts,
  });
  const { copiedPathCount, detectedPathCount } = repoPayloads.lfsWorktree;
  const toBundlePath = (path: string | null) => path && relative(stagingRoot, path).replaceAll(sep, "/");
  return {
    agentConfigManifestPath: toBundlePath(agentConfig.manifestPath),
    agentSettings: agentConfig.agentSettings,
    agentThreadHistoryManifestPath: toBundlePath(agentThreadHistory.manifestPath),
    categories,
    gitSigningSetup,
    inventory,
    leftHere: repoPayloads.leftHere,
    lfsWorktree: { copiedPathCount, detectedPathCount },
    projectRepos,
    repoSshSetup,
    sizeBytes: measureFiles(stagingRoot),
  };
}

/** Includes files that belong to no category, but not the databases, whose dumps may still be running. */
function measureFiles(stagingRoot: string): number {
  const names = readdirSync(stagingRoot).filter((name) => name !== "database");
  return names.reduce((sum, name) => sum + directorySize(join(stagingRoot, name)), 0);
}

/** Stages the repositories, then the plan's files, without those that a repository already brings. */
async function stageRepositories(options: ProjectFilesOptions) {
  const { accountScope, approvedSetupPlan: plan, homeDir, projectLayout, repo, stagingRoot } = options;
  const { projectRoot } = projectLayout;
  const { reviewedFiles, reviewedSetupPlan: reviewedPlan } = options;
  const decisions = { approvedPlan: plan, homeDir, projectRoot, reviewedFiles, reviewedPlan };
  const { projectPayloadOwnership, ...payloads } = await createProjectRepoPayloads({
    ...options,
    leftOut: await findLeftOutFiles(decisions),
    setupArtifactProjectPaths: collectRepoScopedSetupArtifactPaths({ homeDir, plan, projectRoot }),
    untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher(options.untrackedExclusions),
  });
  const setupPlanPath = join(stagingRoot, "setup/setup.json");
  await writeJsonFile(setupPlanPath, buildRemoteSetupPlan(plan));
  const setupArtifacts = await copySetupArtifacts({
    envStagingDir: resolveDesktopInitEnvStagingDir({ accountScope, homeDir, projectId: repo.projectId }),
    homeDir,
    leftOut: await findLeftOutFiles({ ...decisions, untrackedExclusions: options.untrackedExclusions }),
    plan,
    projectLayout,
    projectPayloadOwnership,
    stagingRoot,
  });
  const { size: setupPlanSizeBytes } = await stat(setupPlanPath);
  setupArtifacts.inventoryAccumulator.addInventoryFile({
    kind: "metadata",
    label: "Approved setup plan",
    path: "setup.json",
    sizeBytes: setupPlanSizeBytes,
  });
  return { ...payloads, setupArtifacts, setupPlanSizeBytes };
}
