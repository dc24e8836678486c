import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import type { DatabasePlace } from "./get-database-value-for-role.ts";
import { type DatabaseLocation, resolveDatabaseDumpCommand } from "./resolve-database-dump-command.ts";

/** Keyed by the databases' ids. */
export type DatabaseLocations = Record<string, DatabaseLocation>;

/** For each of a project's databases, finds the host and the database name that its settings lead to right now. */
export async function locateDatabases({
  candidates,
  ...place
}: DatabasePlace & { candidates: readonly DatabaseCandidate[] }): Promise<DatabaseLocations> {
  const found = candidates.map(async (candidate) => {
    try {
      const { leadsTo } = await resolveDatabaseDumpCommand({ ...place, candidate, outputPath: "" });
      return [[candidate.id, leadsTo]];
    } catch {
      // Ignored here: copying this database will fail with the reason.
      return [];
    }
  });
  return Object.fromEntries((await Promise.all(found)).flat());
}
