import { basename } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitEnvStagingDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readText } from "@orvane/forgebay-core/read-value";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayout } from "../project/project-layout.ts";
import {
  deriveEditableSetupFileStagingId,
  pruneEditableSetupFilesByKind,
  snapshotEditableSetupFile,
} from "./editable-setup-files.ts";
import { findEligibleAgentEnvFileSources } from "./env-file-eligibility.ts";
import { resolveEnvFileArtifactSource, type SetupArtifactSource } from "./setup-artifact-source.ts";
import type { EnvFileEntry, ReviewEnvFileEntry, SetupPlan } from "./setup-plan.ts";

/**
 * Gives the plan with the env files that can travel: those that the scan found, then those that the person has added.
 * Each has a copy that the person may edit; an existing copy stays as it is.
 */
export async function enrichSetupPlanEnvFiles({
  projectLayout,
  setupPlan,
  userEnvFiles = [],
  ...project
}: DesktopInitProject & {
  projectLayout: DesktopProjectLayout;
  setupPlan: SetupPlan;
  userEnvFiles?: readonly EnvFileEntry[];
}): Promise<SetupPlan> {
  const { homeDir } = project;
  const envStagingDir = resolveDesktopInitEnvStagingDir(project);
  const listed = [
    ...setupPlan.envFiles.filter(({ source }) => source !== "user").map((entry) => ({ entry, isUsers: false })),
    ...userEnvFiles.map((entry) => ({ entry, isUsers: true })),
  ].flatMap((item) => {
    const resolvedSource = resolveEnvFileArtifactSource({ entryPath: item.entry.path, homeDir, projectLayout });
    return resolvedSource ? [{ ...item, resolvedSource }] : [];
  });
  const eligible = await findEligibleAgentEnvFileSources({
    projectLayout,
    resolvedSources: listed.filter(({ isUsers }) => !isUsers).map(({ resolvedSource }) => resolvedSource),
  });
  const found = await mapInParallel(listed, async ({ entry, isUsers, resolvedSource }) => {
    if (!isUsers && !eligible.has(resolvedSource)) return null;
    const file = buildReviewEnvFileEntry({ ...entry, resolvedSource, source: isUsers ? "user" : "agent" });
    const hasCopy = await snapshotEnvStagingFile({ envStagingDir, id: file.id, ...resolvedSource });
    return hasCopy ? file : null;
  });
  const files = new Map<string, ReviewEnvFileEntry>();
  for (const file of found) if (file && !files.has(file.id)) files.set(file.id, file);
  return { ...setupPlan, envFiles: [...files.values()] };
}

export function buildReviewEnvFileEntry({
  name,
  path,
  resolvedSource,
  source,
  usage,
}: Pick<EnvFileEntry, "name" | "path" | "usage"> & {
  resolvedSource: SetupArtifactSource;
  source: ReviewEnvFileEntry["source"];
}): ReviewEnvFileEntry {
  return {
    id: deriveEnvStagingId(resolvedSource),
    name: readText(name) || basename(resolvedSource.sourcePath) || "env",
    path,
    source,
    scope: resolvedSource.scope,
    usage: usage && readText(usage) ? usage : null,
  };
}

export function deriveEnvStagingId({ scope, sourcePath }: Pick<SetupArtifactSource, "scope" | "sourcePath">): string {
  return deriveEditableSetupFileStagingId({ namespace: scope, sourcePath });
}

/** Like `snapshotEditableSetupFile`, but refuses the "._" files that macOS keeps beside others. */
export async function snapshotEnvStagingFile({
  envStagingDir,
  force,
  id,
  sourcePath,
}: {
  envStagingDir: string;
  force?: boolean;
  id: string;
  sourcePath: string;
}): Promise<boolean> {
  if (await isAppleDoubleSidecarFile(sourcePath)) return false;
  return snapshotEditableSetupFile({ force, id, kind: "env", sourcePath, stagingDir: envStagingDir });
}

export function pruneEnvStagingFilesExcept({
  envStagingDir,
  ...kept
}: {
  envStagingDir: string;
  keepIds: readonly string[];
  /** A time as of `Date.now()`. Copies written later stay. */
  writtenBefore?: number;
}): Promise<void> {
  return pruneEditableSetupFilesByKind({ ...kept, kind: "env", stagingDir: envStagingDir });
}
