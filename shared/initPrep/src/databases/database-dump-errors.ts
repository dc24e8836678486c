/*
 * Builds the errors that a failed run of a dump tool ends in: the tool is missing, pg_dump is
 * older than the server, or the run failed or took too long. Each error has a detailed message
 * and, beside it, fields with a code, the tool's name as the reason and a text for people. The
 * texts come from tables keyed by the tool, so a new tool needs an entry in each of them, which
 * the `Record` types enforce. Functions here only create errors; throwing them is left to the
 * caller.
 */
import { createDatabaseError, type DatabaseError } from "./database-error.ts";
import { DATABASE_DUMP_FAILURE_USER_MESSAGES, type DatabaseFailureKind } from "./database-failure-kind.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";

/**
 * `describeTogether` compares the codes for missing and failed tools to group several failures.
 * The code for a version mismatch has no group there, so it reaches the combined error only if
 * that mismatch is the sole failure.
 */
export const DATABASE_DUMP_TOOL_MISSING_ERROR_CODE = "desktop_database_dump_tool_missing";
export const DATABASE_DUMP_CLIENT_VERSION_MISMATCH_ERROR_CODE = "desktop_database_dump_client_version_mismatch";
export const DATABASE_DUMP_FAILED_ERROR_CODE = "desktop_database_dump_failed";

/** A tool of the user's own, or one that comes with the client. */
export type DatabaseDumpToolOrigin = "system" | "managed";

/** What people can do if a tool is missing or fails, whatever the database. */
export const DATABASE_DUMP_TOOL_ADVICE: Record<DatabaseDumpToolName, { missing: string; failed: string }> = {
  pg_dump: {
    missing:
      "Update or reinstall Orvane to restore its included PostgreSQL tools, or install pg_dump and make sure it is available on PATH, then retry the database copy.",
    failed: "Fix the pg_dump failure, then retry the database copy or skip this database.",
  },
  mysqldump: {
    missing:
      "Install mysqldump from the same database family and major or LTS release as the local server, verify it with `mysqldump --version`, then retry the database copy. To proceed without local database data, skip this database.",
    failed:
      "Confirm the local MySQL or MariaDB server and credentials work. If needed, install mysqldump from the same database family and major or LTS release as the server, verify it with `mysqldump --version`, then retry the database copy or skip this database.",
  },
};

/**
 * The parts of an entry are joined with single spaces into one message, so each has to read as
 * complete sentences.
 */
const MISSING_TOOL_MESSAGES: Record<DatabaseDumpToolName, string[]> = {
  pg_dump: [
    "Orvane could not find a usable pg_dump tool, so database copy was skipped.",
    "Update or reinstall Orvane to restore its included PostgreSQL tools, or install PostgreSQL client tools and make sure pg_dump is on PATH, then retry the database copy.",
    "On macOS: run `brew install libpq` and add `$(brew --prefix libpq)/bin` to PATH, or install Postgres.app and add `/Applications/Postgres.app/Contents/Versions/latest/bin` to PATH.",
    "Verify with `pg_dump --version`.",
  ],
  mysqldump: [
    "mysqldump is not installed locally, so database copy was skipped.",
    "Install MySQL or MariaDB client tools from the same database family and major or LTS release as the local server, make sure mysqldump is on PATH, then retry the database copy.",
    "Verify with `mysqldump --version`.",
  ],
};

/**
 * Follows the summary in the message of a failed or timed-out run. With the empty list of pg_dump
 * the message is the summary alone: "pg_dump failed while creating a database dump."
 */
const FAILED_TOOL_HINTS: Record<DatabaseDumpToolName, string[]> = {
  pg_dump: [],
  mysqldump: [
    "Confirm the local MySQL or MariaDB server is running and the selected credentials work.",
    "If the installed client does not match the server, install client tools from the same database family and major or LTS release, verify with `mysqldump --version`, then retry.",
  ],
};

/**
 * `toolName` has to be a key of the tables, even if the command that was run is a full path to the
 * tool. An unknown name would fail at the lookup instead of giving an error with advice.
 */
export function createMissingDatabaseDumpToolError(toolName: DatabaseDumpToolName): DatabaseError {
  return createDatabaseError(MISSING_TOOL_MESSAGES[toolName].join(" "), {
    desktopInitErrorCode: DATABASE_DUMP_TOOL_MISSING_ERROR_CODE,
    desktopInitErrorReason: toolName,
    userMessage: DATABASE_DUMP_TOOL_ADVICE[toolName].missing,
  });
}

/** Returns null unless the server is newer than the tool. Versions of the tool word this differently. */
export function createPostgresDumpVersionMismatchError(
  stderr: string,
  { source }: { source: DatabaseDumpToolOrigin },
): DatabaseError | null {
  // The "m" flag finds the line anywhere in the output, and the prefix "error: " or "detail: " is
  // optional. From "pg_dump: error: server version: 16.2; pg_dump version: 14.9" the groups take
  // "16.2" and "14.9".
  const versions = /^pg_dump: (?:error: |detail: )?server version: ([^;\n]+); pg_dump version: (.+)$/m.exec(stderr);
  if (!versions) return null;
  // The skipped first element is the whole matched line.
  const [, server, client] = versions.map((version) => version.trim());
  // `source` changes only the text for people: an included tool is replaced by updating the app, a
  // tool of the user's own by installing another client. Message, code and reason are the same for
  // both.
  return createDatabaseError(
    `pg_dump ${client} cannot dump PostgreSQL server ${server}. Install a pg_dump client at least as new as the server, then retry.`,
    {
      desktopInitErrorCode: DATABASE_DUMP_CLIENT_VERSION_MISMATCH_ERROR_CODE,
      desktopInitErrorReason: "pg_dump",
      userMessage:
        source === "managed"
          ? "This PostgreSQL server is newer than the pg_dump included with this version of Orvane. Update Orvane or install a compatible client, then retry the database copy."
          : "Install a pg_dump client at least as new as the PostgreSQL server, verify it with `pg_dump --version`, then retry the database copy.",
    },
  );
}

/** Leaves out what the tool itself said, which may quote data. */
export function createDatabaseDumpExecutionError(
  toolName: DatabaseDumpToolName,
  { failureKind = "unknown", timedOut = false }: { failureKind?: DatabaseFailureKind; timedOut?: boolean } = {},
): DatabaseError {
  // A timeout wins over any kind that was passed in. "timeout" has a text of its own among the
  // messages by kind, while "unknown" has none and falls back to the general advice for the tool.
  const kind = timedOut ? "timeout" : failureKind;
  const summary = `${toolName} ${timedOut ? "timed out" : "failed"} while creating a database dump.`;
  return createDatabaseError([summary, ...FAILED_TOOL_HINTS[toolName]].join(" "), {
    desktopInitErrorCode: DATABASE_DUMP_FAILED_ERROR_CODE,
    desktopInitErrorReason: toolName,
    desktopDatabaseFailureKind: kind,
    userMessage:
      kind === "unknown" ? DATABASE_DUMP_TOOL_ADVICE[toolName].failed : DATABASE_DUMP_FAILURE_USER_MESSAGES[kind],
  });
}
