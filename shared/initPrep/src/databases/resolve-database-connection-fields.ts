import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseError } from "./database-error.ts";
import { DATABASE_DUMP_FAILURE_USER_MESSAGES } from "./database-failure-kind.ts";
import { type DatabasePlace, getDatabaseValueForRole } from "./get-database-value-for-role.ts";
import {
  type DatabaseConnectionFields,
  type DatabaseEngine,
  parseDatabaseUrlForDump,
} from "./parse-database-url-for-dump.ts";

/** Finds how a project reaches one of its databases. */
export async function resolveDatabaseConnectionFields({
  expectedEngine,
  ...source
}: DatabasePlace & {
  candidate: DatabaseCandidate;
  expectedEngine: DatabaseEngine;
}): Promise<DatabaseConnectionFields> {
  const { kind, resolvedNonSecret: found } = source.candidate.source;
  const find = (role: string) => getDatabaseValueForRole({ ...source, role });
  if (kind === "database_url") {
    const rawUrl = await find("url");
    if (!rawUrl) throw createSourceUrlMissingError();
    return parseDatabaseUrlForDump({ expectedEngine, rawUrl });
  }
  return {
    host: (await find("host")) ?? found.host,
    port: normalizeDatabasePort(await find("port")) ?? normalizeDatabasePort(found.port),
    database: (await find("database")) ?? found.database,
    username: (await find("username")) ?? found.username,
    password: await find("password"),
    sslMode: (await find("ssl_mode")) ?? found.sslMode,
  };
}

export function normalizeDatabasePort(port: number | string | null): string | null {
  if (typeof port === "number") return Number.isFinite(port) ? String(Math.trunc(port)) : null;
  return port?.trim() || null;
}

function createSourceUrlMissingError(): Error {
  return createDatabaseError("Missing database URL value.", {
    desktopDatabaseFailureKind: "source_url_missing",
    userMessage: DATABASE_DUMP_FAILURE_USER_MESSAGES.source_url_missing,
  });
}
