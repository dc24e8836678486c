import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import type { DatabasePlace } from "./get-database-value-for-role.ts";
import { type DatabaseLocation, resolveDatabaseDumpCommand } from "./resolve-database-dump-command.ts";

/** By the databases' ids. */
export type DatabaseLocations = Record<string, DatabaseLocation>;

/** Finds out where the settings of a project's databases lead right now. */
export async function locateDatabases({
  candidates,
  ...place
}: DatabasePlace & { candidates: readonly DatabaseCandidate[] }): Promise<DatabaseLocations> {
  const found = candidates.map(async (candidate) => {
    try {
      const { leadsTo } = await resolveDatabaseDumpCommand({ ...place, candidate, outputPath: "" });
      return [[candidate.id, leadsTo]];
    } catch {
      // Whoever copies it hears why.
      return [];
    }
  });
  return Object.fromEntries((await Promise.all(found)).flat());
}
