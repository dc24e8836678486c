import { homedir } from "node:os";
import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { ManagedPostgresDumpToolResolver } from "../databases/create-managed-postgres-dump-tool-resolver.ts";
import {
  type DatabaseValidationMode,
  preflightDatabaseDumpCandidates,
} from "../databases/preflight-database-dump-candidates.ts";
import { readDatabaseCandidate } from "../databases/read-database-candidate.ts";
import { captureShellEnvironment } from "../state/shell-environment.ts";
import type { DatabasePreflightRequest, Sent } from "./requests.ts";

/** Tells before the approval which of the project's databases can't be copied, and why. */
export function createPreflightDatabaseDumps({
  databaseDumpToolResolver,
}: {
  databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null;
}) {
  return async function preflightDatabaseDumps(
    { env, loadState, project: { homeDir = homedir() }, repo: { repoRoot } }: LocalPrepContext,
    {
      databaseCandidates,
      databaseValidationMode,
    }: Sent<DatabasePreflightRequest & { databaseValidationMode: DatabaseValidationMode }>,
  ) {
    return preflightDatabaseDumpCandidates({
      candidates: Array.isArray(databaseCandidates) ? databaseCandidates.map(readDatabaseCandidate) : [],
      databaseDumpToolResolver,
      databaseEnv: (await captureShellEnvironment({ cwd: repoRoot, env })).env,
      homeDir,
      repoRoot,
      reviewedDatabases: (await loadState())?.reviewedDatabases,
      validationMode: databaseValidationMode === "connection" ? "connection" : "schema",
    });
  };
}
