import { stat, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder, PRIVATE_FILE, writeJsonFile } from "@orvane/forgebay-core/private-file";
import type { InventoryContribution } from "../bundle/bundle-inventory.ts";
import {
  type BundleInventoryCategoryAccumulator,
  createBundleInventoryCategoryAccumulator,
} from "../bundle/bundle-inventory-category.ts";
import type { DatabaseCandidate, SetupPlan } from "../plan/setup-plan.ts";
import { assertDatabaseIsReviewed } from "./assert-database-is-reviewed.ts";
import type { ManagedPostgresDumpToolResolver } from "./create-managed-postgres-dump-tool-resolver.ts";
import { createDatabaseDumpExecutionError } from "./database-dump-errors.ts";
import { createDatabaseDumpFailureError, type FailedDatabaseDump } from "./database-dump-failure.ts";
import type { DatabasePlace } from "./get-database-value-for-role.ts";
import type { DatabaseLocations } from "./locate-databases.ts";
import { nameDatabaseDump } from "./name-database-dump.ts";
import { resolveDatabaseDumpCommand } from "./resolve-database-dump-command.ts";
import { runDatabaseDumpCommand } from "./run-database-dump-command.ts";

export interface DatabasePayloads extends InventoryContribution {
  includeDatabaseDumps: boolean;
  inventoryAccumulator: BundleInventoryCategoryAccumulator;
  /** Null without dumps. */
  manifestPath: string | null;
  preparedDumpCount: number;
  /** The size of the dumps and the manifest. */
  sizeBytes: number;
}

/** What a machine reads to restore the databases. */
export interface DatabaseDumpsManifest {
  version: 1;
  schemaVersion: 1;
  generatedAt: string;
  includeDatabaseDumps: boolean;
  /** The paths are relative to the manifest's folder. */
  entries: { dumpPath: string; candidate: DatabaseCandidate }[];
  candidates: DatabaseDumpSummary[];
}

type DatabaseDumpSummary = Pick<DatabaseCandidate, "id" | "engine" | "displayLabel" | "canAutomate"> &
  ({ status: "prepared"; dumpPath: string; sizeBytes: number } | { status: "skipped"; skipReason: string });

/** Dumps the plan's databases, one after another, into the folder from which the bundle is made. */
export async function createDatabasePayloads({
  databaseDumpToolResolver,
  includeDatabaseDumps,
  plan: { databaseCopies },
  reviewedDatabases = {},
  signal,
  stagingRoot,
  ...place
}: DatabasePlace & {
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
  includeDatabaseDumps: boolean;
  plan: Pick<SetupPlan, "databaseCopies">;
  reviewedDatabases?: DatabaseLocations;
  /** If it aborts, the running tool is stopped and the call fails. */
  signal?: AbortSignal;
  stagingRoot: string;
}): Promise<DatabasePayloads> {
  const inventoryAccumulator = createBundleInventoryCategoryAccumulator({ category: "database_dumps" });
  const contribution = { includeDatabaseDumps, inventoryAccumulator, inventoryLeaves: [] };
  if (!includeDatabaseDumps || !databaseCopies.some(({ canAutomate }) => canAutomate)) {
    return { ...contribution, manifestPath: null, preparedDumpCount: 0, sizeBytes: 0 };
  }

  const folder = await ensurePrivateFolder(join(stagingRoot, "database"));
  await ensurePrivateFolder(join(folder, "dumps"));
  const manifest: DatabaseDumpsManifest = {
    version: 1,
    schemaVersion: 1,
    generatedAt: new Date().toISOString(),
    includeDatabaseDumps,
    entries: [],
    candidates: [],
  };
  const failures: FailedDatabaseDump[] = [];
  let sizeBytes = 0;
  for (const candidate of databaseCopies) {
    const { canAutomate, displayLabel, engine, id, skipReason } = candidate;
    const summary = { id, engine, displayLabel, canAutomate };
    if (!canAutomate) {
      const reason = skipReason || "Database copy is not automatable.";
      manifest.candidates.push({ ...summary, status: "skipped", skipReason: reason });
      continue;
    }
    try {
      const dump = await dumpDatabase(candidate);
      sizeBytes += dump.sizeBytes;
      manifest.entries.push({ dumpPath: dump.dumpPath, candidate });
      manifest.candidates.push({ ...summary, status: "prepared", ...dump });
      inventoryAccumulator.addInventoryFile({
        kind: "database_dump",
        label: displayLabel,
        path: dump.dumpPath,
        sizeBytes: dump.sizeBytes,
      });
    } catch (error) {
      signal?.throwIfAborted();
      failures.push({ candidate, error });
    }
  }
  if (failures.length > 0) throw createDatabaseDumpFailureError(failures);

  const manifestPath = join(folder, "database-dumps.json");
  await writeJsonFile(manifestPath, manifest);
  const { size } = await stat(manifestPath);
  inventoryAccumulator.addInventoryFile({
    kind: "metadata",
    label: "Database dump manifest",
    path: "database-dumps.json",
    sizeBytes: size,
  });
  const preparedDumpCount = manifest.entries.length;
  return { ...contribution, manifestPath, preparedDumpCount, sizeBytes: sizeBytes + size };

  async function dumpDatabase(candidate: DatabaseCandidate): Promise<{ dumpPath: string; sizeBytes: number }> {
    const dumpPath = await createDumpFile(folder, candidate);
    const outputPath = join(folder, dumpPath);
    const { args, command, env, leadsTo } = await resolveDatabaseDumpCommand({ ...place, candidate, outputPath });
    assertDatabaseIsReviewed({ candidate, leadsTo, noted: reviewedDatabases[candidate.id] });
    await runDatabaseDumpCommand(command, args, { cwd: place.repoRoot, databaseDumpToolResolver, env, signal });
    const { size } = await stat(outputPath);
    // The dump may have gone elsewhere: a script in the tool's place may write it inside a container.
    if (size === 0) throw createDatabaseDumpExecutionError(command);
    return { dumpPath, sizeBytes: size };
  }
}

/** Creates an empty, private file for the tool to fill. Returns its path relative to the folder. */
async function createDumpFile(folder: string, candidate: DatabaseCandidate): Promise<string> {
  const { baseName, extension } = nameDatabaseDump(candidate);
  for (let count = 1; ; count += 1) {
    const dumpPath = `dumps/${baseName}${count > 1 ? `-${count}` : ""}.${extension}`;
    try {
      await writeFile(join(folder, dumpPath), "", { flag: "wx", mode: PRIVATE_FILE.mode });
      return dumpPath;
    } catch (error) {
      // Tries the next name. Only the file system knows which names are the same: on macOS, "Shop" is "shop".
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
    }
  }
}
