import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseCandidateError } from "./database-error.ts";
import { isOnThisComputer } from "./resolve-database-connection-fields.ts";
import type { DatabaseLocation } from "./resolve-database-dump-command.ts";

/**
 * Throws if the settings lead to another database than the one that the person has approved. This happens if a variable
 * of their shell overrides the project's, or if files have changed. `noted` says where the settings led at the time of
 * the review, for a host or database that the review doesn't name.
 */
export function assertDatabaseIsReviewed({
  candidate,
  leadsTo,
  noted,
}: {
  candidate: DatabaseCandidate;
  leadsTo: DatabaseLocation;
  noted?: DatabaseLocation;
}): void {
  const shown = candidate.source.resolvedNonSecret;
  const host = shown.host || noted?.host;
  const database = shown.database || noted?.database || leadsTo.database;
  if (database === leadsTo.database && (host === undefined || isSameHost(host, leadsTo.host))) return;
  // Hides a name with "@": if a URL's password isn't encoded, a part of it can end up in the database's name.
  const found = leadsTo.database.includes("@") ? "" : `: ${leadsTo.database} on ${leadsTo.host ?? "this computer"}`;
  throw createDatabaseCandidateError(
    `Your own settings lead to another database than the review shows${found}. Change them, or leave this database out.`,
  );
}

function isSameHost(one: string | null, other: string | null): boolean {
  return one === other || (isOnThisComputer(one) && isOnThisComputer(other));
}
