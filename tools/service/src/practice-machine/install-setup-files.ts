import { cp, realpath } from "node:fs/promises";
import { dirname, join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import type { SetupArtifactsManifest, StagedSetupArtifact } from "@orvane/init-prep/bundle/copy-setup-artifacts";
import { isInFolder } from "@orvane/init-prep/plan/setup-artifact-source";
import type { RemoteSetupPlan } from "@orvane/init-prep/staging/build-remote-setup-plan";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import type { BundleFiles } from "./bundle-files.ts";

/** Puts the plan's files where the project's programs look for them. */
export async function installSetupFiles({
  bundle,
  homeDir,
  manifest: { setupArtifactsManifestPath },
  plan,
  projectRoot,
}: {
  bundle: BundleFiles;
  homeDir: string;
  manifest: Pick<InnerBundleManifest, "setupArtifactsManifestPath">;
  plan: RemoteSetupPlan;
  projectRoot: string;
}): Promise<void> {
  const { artifacts } = bundle.takeManifest<SetupArtifactsManifest>(setupArtifactsManifestPath);
  for (const artifact of artifacts) {
    const source = bundle.take(artifact.bundledPath, artifact.sizeBytes);
    for (const place of findPlaces(artifact)) {
      // Without this check, a symlink in the project could have this computer's own files replaced.
      if (!isInFolder(await realpath(homeDir), await findRealFolder(dirname(place)))) {
        throw new Error(`"${artifact.sourcePath}" lies behind a link that leads out of the project.`);
      }
      await cp(source, place, { recursive: true, verbatimSymlinks: true });
    }
  }

  // Extra artifacts aren't checked: they may have come with a repository, or hold nothing that may travel.
  for (const { path } of [...plan.envFiles, ...plan.secretFiles, ...plan.externalConfigs]) {
    if (!artifacts.some(({ sourcePath }) => sourcePath === path)) {
      throw new Error(`The plan names "${path}", and the bundle doesn't have it.`);
    }
  }

  function findPlaces({ sourcePath, stagedExternalPath, targetPath }: StagedSetupArtifact): string[] {
    if (targetPath !== null) return [join(projectRoot, targetPath)];
    const shellRc = plan.externalConfigs.find(({ path }) => path === sourcePath)?.shellRc;
    const path = shellRc ? `.${shellRc.shell}rc` : sourcePath.trim().startsWith("~/") && sourcePath.trim().slice(2);
    // Places outside of the home folder belong to the machine itself: such files are only staged.
    return [stagedExternalPath!, ...(path ? [path] : [])].map((each) => join(homeDir, each));
  }
}

/** The real path of a folder, or of the nearest one around it that exists. */
async function findRealFolder(path: string): Promise<string> {
  return (await exists(path)) ? realpath(path) : findRealFolder(dirname(path));
}
