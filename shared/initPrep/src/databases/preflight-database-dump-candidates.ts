/*
 * Tries the copy of each database that can be automated, leaving out its data, and reports the
 * ones that fail. Workers take databases from one shared iterator, resolve the dump command,
 * compare where it leads with what was reviewed, and run it with changed arguments. Output files
 * go to a temporary folder, which is removed once the workers are done. An error is recorded for
 * its own database, so the others are still checked.
 */
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { assertDatabaseIsReviewed } from "./assert-database-is-reviewed.ts";
import type { ManagedPostgresDumpToolResolver } from "./create-managed-postgres-dump-tool-resolver.ts";
import { createPublicDatabaseDumpFailure, type DatabaseDumpFailure } from "./database-dump-failure.ts";
import { DATABASE_DUMP_TIMEOUT_MS } from "./execute-database-dump-command.ts";
import type { DatabasePlace } from "./get-database-value-for-role.ts";
import type { DatabaseLocations } from "./locate-databases.ts";
import { nameDatabaseDump } from "./name-database-dump.ts";
import {
  type DatabaseDumpCommand,
  NO_MYSQL_SETTINGS,
  resolveDatabaseDumpCommand,
} from "./resolve-database-dump-command.ts";
import { runDatabaseDumpCommand } from "./run-database-dump-command.ts";

/** "connection" only asks whether the database answers; "schema" dumps all but the data. */
export type DatabaseValidationMode = "connection" | "schema";

const DATABASE_APPROVAL_PREFLIGHT_TIMEOUT_MS = 5_000;
const DATABASE_APPROVAL_PREFLIGHT_CONCURRENCY = 3;

export interface DatabasePreflightResult {
  /**
   * Also true if there was nothing to check, for example because no candidate can be automated.
   */
  ok: boolean;
  /** In the candidates' order. */
  failures: (DatabaseDumpFailure & { message: string })[];
}

/** Checks whether a project's databases can be copied. Nothing of them stays on the disk. */
export async function preflightDatabaseDumpCandidates({
  candidates,
  databaseDumpToolResolver,
  reviewedDatabases = {},
  validationMode = "schema",
  ...place
}: DatabasePlace & {
  candidates: readonly DatabaseCandidate[];
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
  reviewedDatabases?: DatabaseLocations;
  validationMode?: DatabaseValidationMode;
}): Promise<DatabasePreflightResult> {
  // A mere connection check gets a short limit and runs several at once. A schema dump may take as
  // long as a real dump, and runs alone.
  const [concurrency, timeoutMs] =
    validationMode === "connection"
      ? [DATABASE_APPROVAL_PREFLIGHT_CONCURRENCY, DATABASE_APPROVAL_PREFLIGHT_TIMEOUT_MS]
      : [1, DATABASE_DUMP_TIMEOUT_MS];
  const folder = await mkdtemp(join(tmpdir(), "orvane-database-preflight-"));
  const results: DatabasePreflightResult["failures"] = [];
  // The workers share this one iterator, so each database is handed out once. The index counts
  // only the databases that can be automated.
  const waiting = candidates.filter(({ canAutomate }) => canAutomate).entries();
  try {
    await Promise.all(Array.from({ length: concurrency }, work));
  } finally {
    await rm(folder, { recursive: true, force: true, maxRetries: 5 });
  }
  // Workers may finish in any order, but write to the index of their database, which keeps the
  // order. Databases that passed leave holes: if only the third of three fails, the list has
  // length 3 and the filter leaves one entry.
  const failures = results.filter(Boolean);
  return { ok: failures.length === 0, failures };

  async function work(): Promise<void> {
    for (const [index, candidate] of waiting) {
      // Catching inside the loop matters: a rejected worker would end `Promise.all` at once, and
      // the folder would be removed while other workers still use it.
      try {
        const { baseName, extension } = nameDatabaseDump(candidate);
        // The index keeps files apart if two databases get the same name, as in "0-app.dump" and
        // "1-app.dump".
        const outputPath = join(folder, `${index}-${baseName}.${extension}`);
        const command = await resolveDatabaseDumpCommand({ ...place, candidate, outputPath });
        // Comes before the run, so the tool is never started for a database that fails this check.
        assertDatabaseIsReviewed({ candidate, leadsTo: command.leadsTo, noted: reviewedDatabases[candidate.id] });
        await runDatabaseDumpCommand(command.command, buildDatabasePreflightArgs({ command, validationMode }), {
          cwd: place.repoRoot,
          databaseDumpToolResolver,
          env: command.env,
          timeoutMs,
        });
      } catch (error) {
        results[index] = { ...createPublicDatabaseDumpFailure({ candidate, error }), message: errorMessage(error) };
      }
    }
  }
}

/** Changes the arguments of a dump so that it copies no data. */
export function buildDatabasePreflightArgs({
  command: { args, command },
  validationMode,
}: {
  command: Pick<DatabaseDumpCommand, "args" | "command">;
  validationMode: DatabaseValidationMode;
}): string[] {
  if (command === "pg_dump") {
    // Excluding all schemas leaves pg_dump to connect and read the catalog with next to nothing to
    // write. The options go in front so that they can't end up behind a "--" in `args`.
    return ["--schema-only", ...(validationMode === "connection" ? ["--exclude-schema=*"] : []), ...args];
  }
  // Keeps this option in first place if it was there; slicing by the length of `first` avoids
  // repeating it.
  const first = args[0] === NO_MYSQL_SETTINGS ? [NO_MYSQL_SETTINGS] : [];
  if (validationMode !== "connection") return [...first, "--no-data", ...args.slice(first.length)];
  // The result file is the last option of the dump itself. The connection's options follow.
  const connectionStart = args.indexOf("--result-file") + 2;
  // For `--events --result-file out.sql --host=db` the option is at index 1, so the connection
  // starts at 3 and only `--host=db` is kept. This relies on `--result-file` and its path being
  // two separate arguments.
  return [...first, "--no-data", "--no-create-info", "--skip-lock-tables", ...args.slice(connectionStart)];
}
