/*
 * Fills a staging folder with all that goes into the inner bundle and returns what was put there
 * along with its size. Project files are staged in a worker while database dumps are made in this
 * process, both under the same root. Their results are then merged, and the manifest is written
 * last, since it needs the paths and facts from both sides. The totals cover files, databases and
 * the manifest itself.
 */
import { dirname, extname, join } from "node:path";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import { ensurePrivateFolder, writeJsonFile } from "@orvane/forgebay-core/private-file";
import { runInWorker } from "@orvane/forgebay-core/run-in-worker";
import { runTogether } from "@orvane/forgebay-core/run-together";
import { getStopSignal } from "@orvane/forgebay-core/stop-signal";
import { directorySize } from "../bundle/directory-size.ts";
import { createDatabasePayloads, type DatabasePayloads } from "../databases/create-database-payloads.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import type { DatabaseLocations } from "../databases/locate-databases.ts";
import type { InnerBundleManifest } from "./inner-bundle-manifest.ts";
import type { ProjectFilesOptions, StagedProjectFiles } from "./stage-project-files.ts";

export interface InnerBundleStagingOptions extends ProjectFilesOptions {
  includeDatabaseDumps: boolean;
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
  databaseEnv: NodeJS.ProcessEnv;
  /**
   * Passed on unchanged to createDatabasePayloads; the project files' worker never sees it.
   */
  reviewedDatabases?: DatabaseLocations;
}

/**
 * Leaves out projectRepos at the top level, because the inner manifest already holds them.
 */
export interface InnerBundleStagingResult extends Omit<StagedProjectFiles, "projectRepos"> {
  stagingRoot: string;
  innerManifest: InnerBundleManifest;
  databaseManifestPath: string | null;
}

/** The worker's script, which lies beside this file, also in the build. */
const WORKER = join(dirname(import.meta.filename), `stage-project-files.worker${extname(import.meta.filename)}`);

/** Makes the folder from which a machine rebuilds the project. After a failure, the caller has to delete it. */
export async function createInnerBundleStaging({
  databaseDumpToolResolver,
  databaseEnv,
  includeDatabaseDumps,
  reviewedDatabases,
  ...options
}: InnerBundleStagingOptions): Promise<InnerBundleStagingResult> {
  // The database settings were split off in the parameter list, so options holds just what the
  // worker is sent. Among them is a resolver object, which may not be something that can be passed
  // to another thread.
  const { approvedSetupPlan: plan, homeDir, projectLayout, stagingRoot } = options;
  // Checked before anything is written. The manifest takes its repo fields from the first repo and
  // couldn't be built without one.
  if (projectLayout.repos.length === 0) throw new Error("Desktop init bundle has no project repos.");
  // Has to come before the two parallel steps, as both are given this folder to write into.
  await ensurePrivateFolder(stagingRoot);
  const [{ projectRepos, ...files }, database] = await runTogether(
    () => runInWorker<ProjectFilesOptions, StagedProjectFiles>(WORKER, options),
    // Not in the worker: dump tools that it has started would go on running after the client has ended.
    () =>
      createDatabasePayloads({
        databaseDumpToolResolver,
        databaseEnv,
        homeDir,
        includeDatabaseDumps,
        plan,
        repoRoot: projectLayout.projectRoot,
        reviewedDatabases,
        signal: getStopSignal(),
        stagingRoot,
      }),
  );
  // The manifest gets a path relative to the staging root, not the local absolute one. Without a
  // database manifest the empty value is kept, and nothing points to a file that isn't there.
  const databaseManifestPath = database.manifestPath && "database/database-dumps.json";
  const innerManifest = buildInnerManifest(options, {
    ...files,
    databaseManifestPath,
    includeDatabaseDumps,
    projectRepos,
  });
  // Written after both steps have succeeded, so a folder with a failed step has no manifest from
  // here. The write must also precede the size sum below: with 1000 bytes of files, 200 of
  // databases and a manifest of 50, sizeBytes is 1250.
  const manifestPath = join(stagingRoot, "manifest.json");
  await writeJsonFile(manifestPath, innerManifest);
  return {
    ...files,
    ...withDatabases(files, database),
    databaseManifestPath,
    innerManifest,
    sizeBytes: files.sizeBytes + database.sizeBytes + directorySize(manifestPath),
    stagingRoot,
  };
}

/**
 * Puts the real database figures into the worker's results, which were made without knowing them.
 * The matching inventory category is replaced in its place, so the order stays; if none matches,
 * none is added.
 */
function withDatabases(
  { categories, inventory }: Pick<StagedProjectFiles, "categories" | "inventory">,
  { inventoryAccumulator, sizeBytes }: DatabasePayloads,
): Pick<StagedProjectFiles, "categories" | "inventory"> {
  const databases = inventoryAccumulator.toInventoryCategory({ totalSizeBytes: sizeBytes });
  return {
    categories: { ...categories, databaseDumpBytes: sizeBytes },
    inventory: {
      ...inventory,
      categories: inventory.categories.map((known) => (known.category === databases.category ? databases : known)),
    },
  };
}

function buildInnerManifest(
  { dirtyWorktree, includeUntrackedArchives, projectLayout, repo }: ProjectFilesOptions,
  staged: StagedProjectFiles & Pick<InnerBundleManifest, "databaseManifestPath" | "includeDatabaseDumps">,
): InnerBundleManifest {
  // The include flags for agent config and thread history follow from whether a manifest path
  // exists, so a flag and its path can't disagree.
  const { agentConfigManifestPath, agentThreadHistoryManifestPath, projectRepos } = staged;
  // The targets stay in the staging result but are kept out of the manifest.
  const { targets: _targets, ...repoSshSetup } = staged.repoSshSetup;
  // The single-repo fields repeat the first entry of projectRepos. The non-null assertion relies
  // on the check for an empty layout in createInnerBundleStaging.
  const { lfsWorktreeManifestPath, localRepoRoot, repoHead } = projectRepos[0]!;
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    projectId: repo.projectId,
    projectRootName: repo.folderName,
    localProjectRoot: projectLayout.projectRoot,
    projectRootIsGitRepo: projectLayout.projectRootIsGitRepo,
    projectRepos,
    repoRootName: repo.folderName,
    localRepoRoot,
    repoHead,
    includeDirtyChanges: dirtyWorktree.copyLocalChanges === true,
    includeUntrackedArchives,
    includeDatabaseDumps: staged.includeDatabaseDumps,
    repoSshSetup,
    gitSigningSetup: staged.gitSigningSetup,
    setupPlanPath: "setup/setup.json",
    setupArtifactsManifestPath: "setup/setup-artifacts.json",
    lfsWorktreeManifestPath,
    databaseManifestPath: staged.databaseManifestPath,
    includeAgentConfig: !!agentConfigManifestPath,
    agentConfigManifestPath,
    includeAgentThreadHistory: !!agentThreadHistoryManifestPath,
    agentThreadHistoryManifestPath,
    forgebayAccessPublicKeyPath: "ssh/forgebay-access.pub",
  };
}
