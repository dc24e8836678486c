import { homedir } from "node:os";
import type { JsonRecord } from "@orvane/forgebay-core/read-value";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import { preflightDatabaseDumpCandidates } from "../databases/preflight-database-dump-candidates.ts";
import { readDatabaseCandidate } from "../databases/read-database-candidate.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";

/** Tells before the approval which of the project's databases can't be copied, and why. */
export function createPreflightDatabaseDumps({
  databaseDumpToolResolver,
}: {
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
}) {
  return async function preflightDatabaseDumps(
    { env, project: { homeDir = homedir() }, repo: { repoRoot } }: LocalPrepContext,
    { databaseCandidates, databaseValidationMode }: Readonly<JsonRecord>,
  ) {
    return preflightDatabaseDumpCandidates({
      candidates: Array.isArray(databaseCandidates) ? databaseCandidates.map(readDatabaseCandidate) : [],
      databaseDumpToolResolver,
      databaseEnv: (await captureShellEnvironment({ cwd: repoRoot, env })).env,
      homeDir,
      repoRoot,
      validationMode: databaseValidationMode === "connection" ? "connection" : "schema",
    });
  };
}
