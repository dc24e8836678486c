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
  /** The copy that travels instead of the original. */
  copy: Pick<EditableSetupFile, "id" | "kind"> | null;
}

/** In the order in which they are staged. */
export function listSetupArtifacts(plan: SetupPlan): SetupArtifact[] {
  return [
    // Env files always travel as copies, so that the machine gets what the person saw in the review.
    ...plan.envFiles.map((entry) => createArtifact("env_file", entry, { id: readText(entry.id), kind: "env" })),
    ...plan.secretFiles.map((entry) => createArtifact("secret_file", entry, findCopy(entry))),
    ...plan.externalConfigs.map((entry) => {
      const startupFile = entry.shellRc && { id: readText(entry.shellRc.stagingId), kind: "shell_rc" as const };
      return createArtifact("external_config", entry, startupFile ?? findCopy(entry));
    }),
    ...plan.extraArtifacts.map((entry) => createArtifact("extra_artifact", entry, findCopy(entry))),
  ];
}

/** The paths in the project's folder that travel as artifacts, and so not in any repository's payload. */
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
      // Skips extra artifacts without a copy: `copySetupArtifacts` omits what the repositories' payloads contain.
      .filter(({ copy, kind }) => kind !== "extra_artifact" || copy)
      .flatMap(({ entry }) => {
        const source = resolveSetupArtifactSource({ entryPath: entry.path, homeDir, repoRoot: projectRoot });
        // In the form that git uses: a scan may say "./.env".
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
