import { lstatSync, readdirSync } from "node:fs";
import { mkdir, realpath } from "node:fs/promises";
import { basename, dirname, join, posix, relative, sep } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { isObject } from "@orvane/forgebay-core/read-value";
import { findEntry } from "../git/find-entry.ts";
import { readGit } from "../git/inspection-git.ts";
import { isBehindLink } from "../git/is-behind-link.ts";
import { findOwningProjectLayoutRepo } from "../plan/find-owning-repo.ts";
import { isInFolder, resolveSetupArtifactSource, type SetupArtifactSource } from "../plan/setup-artifact-source.ts";
import type { SetupPlan } from "../plan/setup-plan.ts";
import {
  type BundleInventoryCategoryAccumulator,
  createBundleInventoryCategoryAccumulator,
} from "./bundle-inventory-category.ts";
import { copyPathWithInventory } from "./copy-path-with-inventory.ts";
import { copyPathWithRepoPayloadExclusions } from "./copy-path-with-repo-payload-exclusions.ts";
import { copyStagedEditableSetupFile } from "./copy-staged-editable-setup-file.ts";
import { expectFolder } from "./expect-folder.ts";
import type { LeftOutFiles } from "./find-left-out-files.ts";
import type { InventoryLeaf } from "./inventory-leaf.ts";
import { listSetupArtifacts, type SetupArtifact, type SetupArtifactKind } from "./list-setup-artifacts.ts";
import type { ProjectPayloadOwnership } from "./payload-ownership.ts";
import { safeName } from "./safe-name.ts";

/** Tells the machine where each artifact goes. */
export interface SetupArtifactsManifest {
  version: 1;
  artifacts: StagedSetupArtifact[];
}

export interface StagedSetupArtifact extends Pick<SetupArtifactSource, "scope" | "targetPath"> {
  kind: SetupArtifactKind;
  name: string | null | undefined;
  /** The path in the plan. */
  sourcePath: string;
  /** Relative to the staging folder. */
  bundledPath: string;
  /** For an artifact from outside the project: its place in the machine's home folder. Otherwise null. */
  stagedExternalPath: string | null;
  sizeBytes: number;
}

export interface SetupArtifactsPayload {
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  /** Always empty: the accumulator has the leaves. */
  inventoryLeaves: InventoryLeaf[];
  manifestPath: string;
  sizeBytes: number;
}

interface SetupArtifactsStaging {
  envStagingDir: string;
  homeDir: string;
  leftOut?: LeftOutFiles;
  /** The plan that the person approved. */
  plan: SetupPlan;
  /** The files that the repositories' payloads already hold. */
  projectPayloadOwnership: Pick<ProjectPayloadOwnership, "has">;
  projectLayout: Parameters<typeof expectFolder>[0];
  stagingRoot: string;
}

/** Stages the files of the setup plan, with a manifest of them. */
export async function copySetupArtifacts(staging: SetupArtifactsStaging): Promise<SetupArtifactsPayload> {
  const { homeDir, plan, projectLayout, stagingRoot } = staging;
  const { projectRoot } = projectLayout;
  const inventoryAccumulator = createBundleInventoryCategoryAccumulator({ category: "setup_artifacts" });
  const artifacts: StagedSetupArtifact[] = [];
  await mkdir(join(stagingRoot, ARTIFACTS_FOLDER), { recursive: true, mode: 0o700 });

  for (const [index, artifact] of listSetupArtifacts(plan).entries()) {
    const { entry, kind } = artifact;
    const source = resolveSetupArtifactSource({ entryPath: entry.path, homeDir, repoRoot: projectRoot });
    const place = choosePlace(artifact, source, index);
    const destinationPath = join(stagingRoot, ARTIFACTS_FOLDER, place);
    try {
      if (isBehindLink(stagingRoot, posix.join(ARTIFACTS_FOLDER, place)) || holdsLink(destinationPath)) {
        throw new Error("Another selected file has a link in its place. Leave out one of them.");
      }
      const sizeBytes = await copyArtifact(staging, inventoryAccumulator, artifact, source, destinationPath);
      if (sizeBytes === null) continue;
      artifacts.push({
        kind,
        name: entry.name,
        sourcePath: entry.path,
        bundledPath: relative(stagingRoot, destinationPath).replaceAll(sep, "/"),
        scope: source.scope,
        targetPath: source.targetPath,
        stagedExternalPath: source.scope === "external" ? posix.join(".forgebay/staged-external", place) : null,
        sizeBytes,
      });
    } catch (error) {
      throw wrapSetupArtifactCopyError({ entryPath: entry.path, error });
    }
  }

  const manifestPath = join(stagingRoot, "setup/setup-artifacts.json");
  const manifest: SetupArtifactsManifest = { version: 1, artifacts };
  await writeJsonFile(manifestPath, manifest);
  const sizeBytes = artifacts.reduce((sum, artifact) => sum + artifact.sizeBytes, 0);
  return { inventoryAccumulator, inventoryLeaves: [], manifestPath, sizeBytes };
}

const ARTIFACTS_FOLDER = "setup/artifacts";

/** An artifact's path below `ARTIFACTS_FOLDER`. Two from outside the project may share a name, so they get an index. */
function choosePlace({ entry, kind }: SetupArtifact, { sourcePath, targetPath }: SetupArtifactSource, index: number) {
  const name = safeName(entry.name || basename(entry.path.trim()));
  return targetPath === null
    ? posix.join(kind, `${index}-${name}`, safeName(basename(sourcePath)))
    : posix.join(kind, name, targetPath);
}

/** Whether there is a link at or below a path. A file copied there would be written to where the link leads. */
function holdsLink(path: string): boolean {
  const entry = lstatSync(path, { throwIfNoEntry: false });
  if (!entry?.isDirectory()) return entry?.isSymbolicLink() === true;
  return readdirSync(path).some((name) => holdsLink(join(path, name)));
}

/** Whether a path into a folder leads out of it through a link. People would think that the file is in the folder. */
async function leadsOut(folder: string, path: string): Promise<boolean> {
  const root = await realpath(folder);
  const places: string[] = [];
  for (let parent = dirname(path); parent !== dirname(parent); parent = dirname(parent)) {
    places.push(await realpath(parent).catch(() => parent));
  }
  return places.includes(root) && !isInFolder(root, places[0]!);
}

/** Returns a link's target, since the link would be broken on the machine. Links that git tracks stay links. */
async function followLink(projectLayout: SetupArtifactsStaging["projectLayout"], path: string): Promise<string> {
  if (!findEntry(path)?.isSymbolicLink()) return path;
  const repoRoot = findOwningProjectLayoutRepo(projectLayout, path)?.repoRoot;
  const query = ["ls-files", "--cached", "--", `:(literal)${path}`];
  return repoRoot && (await readGit(repoRoot, query)) ? path : realpath(path);
}

/** Returns how many bytes it has copied, or null if there was nothing to copy. */
async function copyArtifact(
  { envStagingDir, leftOut, projectLayout, projectPayloadOwnership }: SetupArtifactsStaging,
  inventoryAccumulator: BundleInventoryCategoryAccumulator,
  { copy, entry, kind }: SetupArtifact,
  { sourcePath, targetPath }: SetupArtifactSource,
  destinationPath: string,
): Promise<number | null> {
  const inventory = {
    inventoryAccumulator,
    inventoryDisplayPath: targetPath ?? entry.path,
    inventoryKind: "setup_artifact" as const,
  };
  if (copy) {
    const staged = { id: copy.id, stagingKind: copy.kind, stagingDir: envStagingDir };
    const { sizeBytes } = await copyStagedEditableSetupFile({ ...staged, ...inventory, destinationPath });
    if (targetPath !== null) await expectFolder(projectLayout, sourcePath);
    return sizeBytes;
  }
  const { projectRoot } = projectLayout;
  if (await leadsOut(projectRoot, sourcePath)) {
    throw new Error("A link leads to it from the project, and it lies elsewhere. Leave it out.");
  }
  const contentPath = await followLink(projectLayout, sourcePath);
  const payload = { ...inventory, leftOut, sourcePath: contentPath, sourceRoot: contentPath, destinationPath };
  if (kind === "extra_artifact" && targetPath !== null) {
    const { copied, sizeBytes } = await copyPathWithRepoPayloadExclusions({
      ...payload,
      repoTargetPath: relative(projectRoot, sourcePath),
      repoPayloadOwnership: projectPayloadOwnership,
    });
    return copied ? sizeBytes : null;
  }
  const sizeBytes = await copyPathWithInventory(payload);
  return sizeBytes > 0 || (await exists(destinationPath)) ? sizeBytes : null;
}

/** Names the artifact in the error's message. The error's code, reason and advice for people stay. */
export function wrapSetupArtifactCopyError({ entryPath, error }: { entryPath: string; error: unknown }): Error {
  const { desktopInitErrorCode, desktopInitErrorReason, retryable, userMessage } = isObject(error) ? error : {};
  return Object.assign(
    new Error(
      `Unable to copy selected setup artifact "${entryPath}" into the desktop init bundle: ${errorMessage(error)}`,
      { cause: error },
    ),
    typeof desktopInitErrorCode === "string" && { desktopInitErrorCode },
    typeof desktopInitErrorReason === "string" && { desktopInitErrorReason },
    typeof retryable === "boolean" && { retryable },
    typeof userMessage === "string" && { userMessage },
  );
}
