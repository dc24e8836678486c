import { join } from "node:path";
import { exists } from "@orvane/forgebay-core/copy-if-missing";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { createDatabaseCandidateError } from "./database-error.ts";
import type { DatabasePlace } from "./get-database-value-for-role.ts";
import {
  type DatabaseConnection,
  normalizeDatabasePort,
  resolveDatabaseConnectionFields,
} from "./resolve-database-connection-fields.ts";

export interface DatabaseDumpCommand {
  /** Looked up on the PATH of `env`. */
  command: DatabaseDumpToolName;
  /** Hold no password, as other users can read them. */
  args: string[];
  /** The tool's whole environment. */
  env: NodeJS.ProcessEnv;
  leadsTo: DatabaseLocation;
}

export interface DatabaseLocation {
  /** Null if the settings name none, which counts as this computer. */
  host: string | null;
  database: string;
}

export type DatabaseDumpToolName = "pg_dump" | "mysqldump";

export interface DatabaseDumpSource extends DatabasePlace {
  candidate: DatabaseCandidate;
  /** Where the tool writes. */
  outputPath: string;
}

/** Keeps mysqldump from the person's own settings, which can hold a password. Must be the first argument. */
export const NO_MYSQL_SETTINGS = "--no-defaults";
/** A path that can't exist. The tool would warn of a file that isn't a regular one, such as /dev/null. */
const NO_PASSWORD_FILE = "/dev/null/none";

export function resolveDatabaseDumpCommand(source: DatabaseDumpSource): Promise<DatabaseDumpCommand> {
  const { engine, target } = source.candidate;
  if (target.mode === "unknown") throw createDatabaseCandidateError("Missing remote restore target information.");
  return engine === "postgres" ? resolvePostgresCommand(source) : resolveMysqlCommand(source);
}

async function resolvePostgresCommand(source: DatabaseDumpSource): Promise<DatabaseDumpCommand> {
  if (source.candidate.restoreHint.commandFamily !== "pg_restore") {
    throw createDatabaseCandidateError("Unsupported Postgres dump format.");
  }
  const fields = await resolveDatabaseConnectionFields({ ...source, expectedEngine: "postgres" });
  if (!fields.database) throw createDatabaseCandidateError("Missing Postgres database name.");
  const env = buildPostgresEnvironment(source, fields);
  // The user's PGSERVICE overrides the other variables, and only arguments override PGSERVICE.
  const ownArgs = env.PGSERVICE ? [`--dbname=${describePostgresConnection(fields)}`] : [];
  return {
    command: "pg_dump",
    args: ["--format=custom", "--file", source.outputPath, ...ownArgs],
    env,
    leadsTo: { host: env.PGHOSTADDR || env.PGHOST || null, database: fields.database },
  };
}

function describePostgresConnection({ database, port, sslMode, username }: DatabaseConnection): string {
  const settings = { dbname: database, port: normalizeDatabasePort(port), user: username, sslmode: sslMode };
  const quote = (value: string) => `'${value.replace(/['\\]/g, "\\$&")}'`;
  return Object.entries(settings)
    .flatMap(([name, value]) => (value ? [`${name}=${quote(value)}`] : []))
    .join(" ");
}

function buildPostgresEnvironment(
  { candidate, databaseEnv }: DatabaseDumpSource,
  fields: DatabaseConnection,
): NodeJS.ProcessEnv {
  const { host, isForeign, port, database, username, password, sslMode } = fields;
  const env: NodeJS.ProcessEnv = { ...databaseEnv, LC_ALL: "C" };
  if (host) {
    // The user's own default server would override the host.
    delete env.PGHOSTADDR;
    delete env.PGSERVICE;
  }
  if (isForeign) {
    delete env.PGPASSWORD;
    // The person's password file may have an entry for any server. A foreign server mustn't get that password.
    if (candidate.source.kind !== "pgpass") env.PGPASSFILE = NO_PASSWORD_FILE;
  }
  appendEnvValue(env, "PGHOST", host);
  appendEnvValue(env, "PGPORT", normalizeDatabasePort(port));
  appendEnvValue(env, "PGDATABASE", database);
  appendEnvValue(env, "PGUSER", username);
  appendEnvValue(env, "PGPASSWORD", password);
  appendEnvValue(env, "PGSSLMODE", sslMode);
  return env;
}

async function resolveMysqlCommand(source: DatabaseDumpSource): Promise<DatabaseDumpCommand> {
  const { commandFamily, expectedFormat } = source.candidate.restoreHint;
  if (commandFamily !== "mysql" || expectedFormat !== "sql") {
    throw createDatabaseCandidateError("Unsupported MySQL dump format.");
  }
  const fields = await resolveDatabaseConnectionFields({ ...source, expectedEngine: "mysql" });
  if (!fields.database) throw createDatabaseCandidateError("Missing MySQL database name.");
  const env: NodeJS.ProcessEnv = { ...source.databaseEnv, LC_ALL: "C" };
  // A password in the person's settings would override the project's. A URL without a password means an empty one.
  const hasOwnLogin = fields.isForeign || Boolean(fields.password) || source.candidate.source.kind === "database_url";
  if (hasOwnLogin) delete env.MYSQL_PWD;
  const ignoresSettings = hasOwnLogin && (await hasMysqlSettings(source.homeDir));
  // The tool reads saved logins even with --no-defaults.
  if (ignoresSettings) env.MYSQL_TEST_LOGIN_FILE = "/dev/null";
  appendEnvValue(env, "MYSQL_PWD", fields.password);
  return {
    command: "mysqldump",
    args: [
      ...(ignoresSettings ? [NO_MYSQL_SETTINGS] : []),
      ...["--single-transaction", "--routines", "--events", "--triggers", "--skip-comments"],
      ...["--result-file", source.outputPath],
      ...describeMysqlConnection(fields),
      // Keeps the tool from mistaking the database's name for an option.
      "--",
      fields.database,
    ],
    env,
    leadsTo: { host: fields.host, database: fields.database },
  };
}

async function hasMysqlSettings(homeDir: string): Promise<boolean> {
  const files = await Promise.all([".my.cnf", ".mylogin.cnf"].map((name) => exists(join(homeDir, name))));
  return files.includes(true);
}

function describeMysqlConnection({ host, port, sslMode, username }: DatabaseConnection): string[] {
  const isSocket = host?.startsWith("/");
  const tcpPort = isSocket ? null : normalizeDatabasePort(port);
  // MariaDB's tools don't know `--ssl-mode`. Where TLS is optional, "loose" lets them ignore it.
  const isTlsOptional = /^(disable|prefer)/i.test(sslMode ?? "");
  const options = {
    [isSocket ? "socket" : "host"]: host,
    port: tcpPort,
    // By default, MySQL's tools reach this computer through the local socket, whatever the port.
    protocol: tcpPort && (!host || host === "localhost") && "TCP",
    user: username,
    [isTlsOptional ? "loose-ssl-mode" : "ssl-mode"]: sslMode,
  };
  return Object.entries(options).flatMap(([name, value]) => (value ? [`--${name}=${value}`] : []));
}

function appendEnvValue(env: NodeJS.ProcessEnv, name: string, value: string | null): void {
  if (value) env[name] = value;
}
