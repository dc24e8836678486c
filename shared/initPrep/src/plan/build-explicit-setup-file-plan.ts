import { readFile, stat } from "node:fs/promises";
import { basename } from "node:path";
import { ensurePrivateFolder, writePrivateFile } from "@orvane/forgebay-core/private-file";
import {
  deriveEditableSetupFileStagingId,
  type EditableSetupFileKind,
  resolveEditableSetupFileStagingPath,
} from "./editable-setup-files.ts";
import { findShellOfRcSource } from "./enrich-setup-plan-shell-rc-files.ts";
import type { resolveSetupArtifactSource } from "./setup-artifact-source.ts";
import type { ReviewEnvFileEntry, SetupPlan } from "./setup-plan.ts";

/** A file that a caller wants on the machine, whatever the scans have found. */
export interface ExplicitSetupFile {
  path: string;
  category: "env" | "external" | "secret" | "artifact";
  name?: string;
  note?: string;
  /** Another file from which the content is taken. */
  from?: string;
}

export interface ExplicitSetupFilePlan extends SetupPlan {
  envFiles: ReviewEnvFileEntry[];
}

/** Returns the plan with these files instead of those that it lists, and makes the copies that the bundle needs. */
export async function buildExplicitSetupFilePlan({
  files,
  homeDir,
  projectRoot,
  resolveSource,
  setupPlan,
  stagingDir,
}: {
  files: readonly ExplicitSetupFile[];
  homeDir?: string;
  projectRoot: string;
  resolveSource: typeof resolveSetupArtifactSource;
  setupPlan: SetupPlan;
  stagingDir: string;
}): Promise<ExplicitSetupFilePlan> {
  const plan: ExplicitSetupFilePlan = {
    ...setupPlan,
    envFiles: [],
    secretFiles: [],
    externalConfigs: [],
    extraArtifacts: [],
  };
  await ensurePrivateFolder(stagingDir);
  for (const file of files) {
    const { category, from, note, path } = file;
    const { scope, sourcePath } = resolveSource({ entryPath: path, homeDir, repoRoot: projectRoot });
    const shell = category === "external" ? findShellOfRcSource({ homeDir, sourcePath }) : null;
    const kind: EditableSetupFileKind = category === "env" ? "env" : shell ? "shell_rc" : "file";
    const info = await stat(from || sourcePath);
    // Folders aren't copied here: they travel from where they are.
    const isUsable = info.isFile() || (kind === "file" && !from && info.isDirectory());
    if (!isUsable) throw new Error(`Select a regular file for ${path}.`);

    const name = file.name || basename(sourcePath);
    const namespace = category === "env" ? scope : `${kind}:${category}`;
    const id = deriveEditableSetupFileStagingId({ namespace, sourcePath });
    const hasCopy = kind !== "file" || !!from;
    if (hasCopy) {
      const copy = resolveEditableSetupFileStagingPath({ id, kind, stagingDir });
      // Written as a whole: half a copy would look like the person's own edit.
      await writePrivateFile(copy, await readFile(from || sourcePath));
    }

    const entry = { name, path, description: note ?? "" };
    const staged = hasCopy && { stagedFileId: id };
    switch (category) {
      case "env":
        plan.envFiles.push({ id, name, path, source: "user", scope, ...(note && { usage: note }) });
        break;
      case "external":
        plan.externalConfigs.push({ ...entry, ...(shell ? { shellRc: { shell, stagingId: id } } : staged) });
        break;
      case "secret":
        plan.secretFiles.push({ ...entry, ...staged });
        break;
      case "artifact":
        plan.extraArtifacts.push({ ...entry, ...staged });
        break;
      default:
        throw new Error(`Unknown setup file category: ${category}`);
    }
  }
  return plan;
}
