import { cp, mkdir, readFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import type { SetupArtifactsManifest } from "@orvane/init-prep/bundle/copy-setup-artifacts";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import { installAgentConfig } from "@orvane/init-prep/testing/install-agent-config";
import { installConversations } from "@orvane/init-prep/testing/install-conversations";
import { rebuildRepository } from "./rebuild-repository.ts";
import { restoreDatabases } from "./restore-databases.ts";
import type { PostgresServer } from "./start-postgres.ts";

/** Makes of an unpacked bundle what its manifest promises: the project, its databases and what its person works with. */
export async function rebuildProject({
  bundleRoot,
  homeDir,
  projectRoot,
  server,
}: {
  bundleRoot: string;
  /** Of the machine's user. */
  homeDir: string;
  /** A folder that isn't there yet. */
  projectRoot: string;
  /** Needed for databases alone. */
  server?: Pick<PostgresServer, "env">;
}): Promise<InnerBundleManifest> {
  const readManifest = async (path: string) => JSON.parse(await readFile(join(bundleRoot, path), "utf8"));
  const manifest: InnerBundleManifest = await readManifest("manifest.json");
  await mkdir(projectRoot, { recursive: true });
  for (const repo of manifest.projectRepos) {
    await rebuildRepository({ bundleRoot, repo, repoRoot: join(projectRoot, repo.relPath) });
  }
  await copy("project-root/files", projectRoot);

  const { artifacts }: SetupArtifactsManifest = await readManifest(manifest.setupArtifactsManifestPath);
  for (const { bundledPath, stagedExternalPath, targetPath } of artifacts) {
    await copy(bundledPath, targetPath === null ? join(homeDir, stagedExternalPath!) : join(projectRoot, targetPath));
  }
  if (manifest.databaseManifestPath) {
    if (!server) throw new Error("The bundle has databases, and the machine no server for them.");
    await restoreDatabases({ databaseDir: join(bundleRoot, dirname(manifest.databaseManifestPath)), server });
  }
  if (manifest.includeAgentConfig) installAgentConfig({ stagingRoot: bundleRoot, homeDir, workdir: projectRoot });
  if (manifest.includeAgentThreadHistory) installConversations({ stagingRoot: bundleRoot, homeDir });
  return manifest;

  async function copy(path: string, destination: string): Promise<void> {
    const source = join(bundleRoot, path);
    if (await exists(source)) await cp(source, destination, { recursive: true, verbatimSymlinks: true });
  }
}
