import { relative } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import type { EditableSetupFile } from "../plan/editable-setup-files.ts";
import { resolveSetupArtifactSource } from "../plan/setup-artifact-source.ts";
import type { SetupFileEntry, SetupPlan } from "../plan/setup-plan.ts";
import { normalizeRepoRelativePath } from "../project/copy-rules.ts";

export type SetupArtifactKind = "env_file" | "secret_file" | "external_config" | "extra_artifact";

/** A file or folder of the setup plan that travels. */
export interface SetupArtifact {
  kind: SetupArtifactKind;
  entry: { name?: string | null; path: string };
  /** The copy that travels in its place. */
  copy: Pick<EditableSetupFile, "id" | "kind"> | null;
}

/** In the order in which they are staged. */
export function listSetupArtifacts(plan: SetupPlan): SetupArtifact[] {
  return [
    // Never the original: what the person saw in the review is what they get.
    ...plan.envFiles.map((entry) => createArtifact("env_file", entry, { id: readText(entry.id), kind: "env" })),
    ...plan.secretFiles.map((entry) => createArtifact("secret_file", entry, findCopy(entry))),
    ...plan.externalConfigs.map((entry) => {
      const startupFile = entry.shellRc && { id: readText(entry.shellRc.stagingId), kind: "shell_rc" as const };
      return createArtifact("external_config", entry, startupFile ?? findCopy(entry));
    }),
    ...plan.extraArtifacts.map((entry) => createArtifact("extra_artifact", entry, findCopy(entry))),
  ];
}

/** The paths in the project's folder that the artifacts bring, so that no repository's payload does. */
export function collectRepoScopedSetupArtifactPaths({
  homeDir,
  plan,
  projectRoot,
}: {
  homeDir: string;
  plan: SetupPlan;
  projectRoot: string;
}): string[] {
  return (
    listSetupArtifacts(plan)
      // The rest of the extra ones leave out what a repository brings.
      .filter(({ copy, kind }) => kind !== "extra_artifact" || copy)
      .flatMap(({ entry }) => {
        const source = resolveSetupArtifactSource({ entryPath: entry.path, homeDir, repoRoot: projectRoot });
        // As git lists it: a scan may say "./.env".
        return source.scope === "repo" ? normalizeRepoRelativePath(relative(projectRoot, source.sourcePath)) : [];
      })
  );
}

function createArtifact(
  kind: SetupArtifactKind,
  entry: SetupArtifact["entry"],
  copy: SetupArtifact["copy"],
): SetupArtifact {
  return { kind, entry, copy };
}

function findCopy({ stagedFileId }: SetupFileEntry): SetupArtifact["copy"] {
  return stagedFileId ? { id: stagedFileId, kind: "file" } : null;
}
