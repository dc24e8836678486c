import { cp, mkdir } from "node:fs/promises";
import { dirname, join } from "node:path";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { ManifestThread } from "@orvane/init-prep/conversations/staging/agent-thread-history-manifest";
import type { RemoteSetupPlan } from "@orvane/init-prep/staging/build-remote-setup-plan";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import { readBundleFiles } from "./bundle-files.ts";
import { installAgentFiles } from "./install-agent-files.ts";
import { installGitAccess, installGitSettings } from "./install-git-access.ts";
import { installSetupFiles } from "./install-setup-files.ts";
import { rebuildRepository } from "./rebuild-repository.ts";
import { type KeptDump, type RestoredDatabase, restoreDatabases } from "./restore-databases.ts";
import type { PostgresServer } from "./start-postgres.ts";
import { takeRepoPayload } from "./take-repo-payload.ts";

export interface RebuiltProject {
  manifest: InnerBundleManifest;
  plan: RemoteSetupPlan;
  databases: RestoredDatabase[];
  /** The dumps that couldn't be restored, or only in part. Missing on machines that are older than this list. */
  keptDumps?: KeptDump[];
  conversations: ManifestThread[];
}

/**
 * Builds what the manifests of an unpacked bundle promise: the project, its databases, and the person's settings, keys
 * and conversations. Throws if anything was packed wrongly.
 */
export async function rebuildProject({
  bundleRoot,
  homeDir,
  projectRoot,
  startServer,
}: {
  bundleRoot: string;
  /** The home folder of the machine's user. */
  homeDir: string;
  /** A folder that isn't there yet. */
  projectRoot: string;
  /** Starts the database server. Only called if there are databases for it. */
  startServer(): Promise<Pick<PostgresServer, "env" | "query">>;
}): Promise<RebuiltProject> {
  const bundle = readBundleFiles(bundleRoot);
  const manifest = bundle.takeManifest<InnerBundleManifest>("manifest.json");
  const { databaseManifestPath, includeDatabaseDumps, projectRepos, projectRootIsGitRepo, version } = manifest;
  if (version !== DESKTOP_INIT_CONTRACT_VERSION) throw new Error(`No machine knows version ${version} of bundles.`);
  const plan = bundle.takeManifest<RemoteSetupPlan>(manifest.setupPlanPath);

  for (const folder of [homeDir, projectRoot]) await mkdir(folder, { recursive: true });
  await installGitSettings(bundle, homeDir);
  for (const repo of projectRepos) {
    takeRepoPayload(bundle, manifest, repo);
    await rebuildRepository({ bundleRoot, repo, repoRoot: join(projectRoot, repo.relPath) });
  }
  if (!projectRootIsGitRepo) {
    await cp(bundle.take("project-root/files"), projectRoot, { recursive: true, verbatimSymlinks: true });
  }
  await installSetupFiles({ bundle, homeDir, manifest, plan, projectRoot });

  if (includeDatabaseDumps && plan.databaseCopies.some(({ canAutomate }) => canAutomate) && !databaseManifestPath) {
    throw new Error("The plan has databases, and the bundle no manifest of them.");
  }
  const { databases, keptDumps } = databaseManifestPath
    ? await restoreDatabases({ databaseDir: bundle.take(dirname(databaseManifestPath)), homeDir, startServer })
    : { databases: [], keptDumps: [] };
  const conversations = await installAgentFiles({ bundle, bundleRoot, homeDir, manifest, plan, projectRoot });
  await installGitAccess({ bundle, homeDir, manifest, projectRoot });

  bundle.assertAllTaken();
  return { manifest, plan, databases, keptDumps, conversations };
}
