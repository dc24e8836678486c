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
  /** All that the tool gets. */
  env: NodeJS.ProcessEnv;
}

export type DatabaseDumpToolName = "pg_dump" | "mysqldump";

export interface DatabaseDumpSource extends DatabasePlace {
  candidate: DatabaseCandidate;
  /** Where the tool writes. */
  outputPath: string;
}

/** Keeps mysqldump from the person's own settings, which can hold a password. It counts only in front of all others. */
export const NO_MYSQL_SETTINGS = "--no-defaults";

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
  return {
    command: "pg_dump",
    args: ["--format=custom", "--file", source.outputPath],
    env: buildPostgresEnvironment(source, fields),
  };
}

function buildPostgresEnvironment(
  { candidate, databaseEnv }: DatabaseDumpSource,
  fields: DatabaseConnection,
): NodeJS.ProcessEnv {
  const { host, isForeign, port, database, username, password, sslMode } = fields;
  const env: NodeJS.ProcessEnv = { ...databaseEnv, LC_ALL: "C" };
  if (host) {
    // The user's own default server would go before the host, and before the database's name as well.
    delete env.PGHOSTADDR;
    delete env.PGSERVICE;
  }
  if (isForeign) {
    delete env.PGPASSWORD;
    // Many people's password file has one for any server.
    if (candidate.source.kind !== "pgpass") env.PGPASSFILE = "/dev/null";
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
  if (fields.isForeign) {
    delete env.MYSQL_PWD;
    // The tool reads saved logins all the same.
    env.MYSQL_TEST_LOGIN_FILE = "/dev/null";
  }
  appendEnvValue(env, "MYSQL_PWD", fields.password);
  const connection = {
    host: fields.host,
    port: normalizeDatabasePort(fields.port),
    user: fields.username,
    "ssl-mode": fields.sslMode,
  };
  return {
    command: "mysqldump",
    args: [
      ...(fields.isForeign ? [NO_MYSQL_SETTINGS] : []),
      ...["--single-transaction", "--routines", "--events", "--triggers", "--skip-comments"],
      ...["--result-file", source.outputPath],
      ...Object.entries(connection).flatMap(([name, value]) => (value ? [`--${name}=${value}`] : [])),
      // Whatever the database is called, it's no option.
      "--",
      fields.database,
    ],
    env,
  };
}

function appendEnvValue(env: NodeJS.ProcessEnv, name: string, value: string | null): void {
  if (value) env[name] = value;
}
