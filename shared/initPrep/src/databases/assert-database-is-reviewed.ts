import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseCandidateError } from "./database-error.ts";
import { isOnThisComputer } from "./resolve-database-connection-fields.ts";
import type { DatabaseLocation } from "./resolve-database-dump-command.ts";

/**
 * Settings may lead to another database than the one that the person has approved: a variable of their shell goes before
 * the project's, and files change. What the review doesn't name counts as it was noted then.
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
  // A password that isn't encoded can end up in the name.
  const found = leadsTo.database.includes("@") ? "" : `: ${leadsTo.database} on ${leadsTo.host ?? "this computer"}`;
  throw createDatabaseCandidateError(
    `Your own settings lead to another database than the review shows${found}. Change them, or leave this database out.`,
  );
}

function isSameHost(one: string | null, other: string | null): boolean {
  return one === other || (isOnThisComputer(one) && isOnThisComputer(other));
}
