import { realpath } from "node:fs/promises";
import { dirname } from "node:path";
import { isInFolder, resolveSetupArtifactSource } from "./setup-artifact-source.ts";
import type { EnvFileEntry, ExternalConfigEntry, SetupFileEntry, SetupPlan } from "./setup-plan.ts";

const FILE_LISTS = ["envFiles", "secretFiles", "externalConfigs", "extraArtifacts"] as const;
type FileEntry = EnvFileEntry & Partial<SetupFileEntry & ExternalConfigEntry>;

/**
 * Checks a plan from a page, which may send anything. Files that the client knows keep its staged copies, so that they
 * travel as the person has edited them. Fails for a file outside the project that neither a scan nor the person has
 * named.
 */
export async function bindPlanToKnownFiles({
  homeDir,
  knownPlan,
  plan,
  projectRoot,
}: {
  homeDir?: string;
  knownPlan: SetupPlan | null;
  plan: SetupPlan;
  projectRoot: string;
}): Promise<SetupPlan> {
  const bound = { ...plan };
  for (const list of FILE_LISTS) {
    const entries: FileEntry[] = [];
    for (const entry of plan[list] as FileEntry[])
      entries.push(await bind(entry, (knownPlan?.[list] ?? []) as FileEntry[]));
    Object.assign(bound, { [list]: entries });
  }
  return bound;

  async function bind(entry: FileEntry, knownEntries: readonly FileEntry[]): Promise<FileEntry> {
    const known = knownEntries.find(({ path }) => path.trim() === entry.path.trim());
    if (known) return { ...entry, id: known.id, stagedFileId: known.stagedFileId, shellRc: known.shellRc };
    const source = resolveSetupArtifactSource({ entryPath: entry.path, homeDir, repoRoot: projectRoot });
    if (source.scope === "repo" && (await liesInFolder(projectRoot, source.sourcePath))) return entry;
    throw new Error(`The setup review has no file "${entry.path}". Review the files again.`);
  }
}

/** Resolves links first: the file itself, or a folder on the way, may be a link that leads out. */
async function liesInFolder(folder: string, path: string): Promise<boolean> {
  const place = realpath(path).catch(() => realpath(dirname(path)));
  const [root, realPlace] = await Promise.all([realpath(folder), place.catch(() => folder)]);
  return isInFolder(root, realPlace);
}
