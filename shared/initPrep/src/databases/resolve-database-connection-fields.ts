import { isLoopbackHost } from "@orvane/forgebay-core/is-loopback-host";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseError } from "./database-error.ts";
import { DATABASE_DUMP_FAILURE_USER_MESSAGES } from "./database-failure-kind.ts";
import { type DatabasePlace, findDatabaseValue, getDatabaseValueForRole } from "./get-database-value-for-role.ts";
import {
  type DatabaseConnectionFields,
  type DatabaseEngine,
  parseDatabaseUrlForDump,
} from "./parse-database-url-for-dump.ts";

export interface DatabaseConnection extends DatabaseConnectionFields {
  /**
   * Whether this is a server on another computer that only the project names. Such a server gets no value from the
   * person's own environment: a hostile project could name any server, and any secret.
   */
  isForeign: boolean;
}

/** Finds how a project reaches one of its databases. */
export async function resolveDatabaseConnectionFields({
  expectedEngine,
  ...source
}: DatabasePlace & {
  candidate: DatabaseCandidate;
  expectedEngine: DatabaseEngine;
}): Promise<DatabaseConnection> {
  const { kind, resolvedNonSecret: found } = source.candidate.source;
  if (kind === "database_url") {
    const url = await findDatabaseValue({ ...source, role: "url" });
    if (!url) throw createSourceUrlMissingError();
    const fields = parseDatabaseUrlForDump({ expectedEngine, rawUrl: url.value });
    return { ...fields, isForeign: !url.isPersonal && !isOnThisComputer(fields.host) };
  }
  const ownHost = await findDatabaseValue({ ...source, role: "host" });
  const host = ownHost?.value ?? found.host;
  const isForeign = !ownHost?.isPersonal && !isOnThisComputer(host);
  const find = (role: string) => getDatabaseValueForRole({ ...source, role, isProjectOnly: isForeign });
  return {
    host,
    port: normalizeDatabasePort(await find("port")) ?? normalizeDatabasePort(found.port),
    database: (await find("database")) ?? found.database,
    username: (await find("username")) ?? found.username,
    password: await find("password"),
    sslMode: (await find("ssl_mode")) ?? found.sslMode,
    isForeign,
  };
}

/** Also true for the path of a socket, and if no host is set: the tool then uses the person's own settings. */
export function isOnThisComputer(hosts: string | null): boolean {
  // The tool tries several hosts, separated by commas, one after the other.
  return (hosts ?? "")
    .split(",")
    .every((host) => !host || host.startsWith("/") || host === "::1" || isLoopbackHost(host));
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
