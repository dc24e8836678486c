/*
 * Runs a database dump tool and, if it is missing or its version does not fit, tries one
 * substitute. `mysqldump` falls back to another command name, while other tools depend on the
 * resolver that the caller passes in. Errors of other kinds are rethrown as they are.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { ManagedPostgresDumpToolResolver } from "./create-managed-postgres-dump-tool-resolver.ts";
import {
  createMissingDatabaseDumpToolError,
  DATABASE_DUMP_CLIENT_VERSION_MISMATCH_ERROR_CODE,
  DATABASE_DUMP_TOOL_MISSING_ERROR_CODE,
} from "./database-dump-errors.ts";
import type { DatabaseError } from "./database-error.ts";
import { type DumpRunOptions, executeDatabaseDumpCommand } from "./execute-database-dump-command.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";

/** Runs the user's own tool. If it is missing or too old, runs `mariadb-dump`, or for PostgreSQL the client's tool. */
export async function runDatabaseDumpCommand(
  command: DatabaseDumpToolName,
  args: readonly string[],
  {
    databaseDumpToolResolver,
    ...options
  }: DumpRunOptions & { databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null },
): Promise<void> {
  try {
    // Without `await`, a rejection would leave the function before `catch` could see it.
    return await executeDatabaseDumpCommand(command, args, options);
  } catch (error) {
    if (!canOtherToolHelp(error)) throw error;
    // Many systems have MariaDB's tool only as `mariadb-dump`.
    if (command === "mysqldump") {
      return executeDatabaseDumpCommand("mariadb-dump", args, { ...options, toolName: command });
    }
    if (!databaseDumpToolResolver) throw error;
    // If the resolver itself fails, its message replaces both texts of the missing-tool error, so
    // the user reads why no substitute could be had.
    const tool = await databaseDumpToolResolver({ command, env: options.env }).catch((reason: unknown) => {
      const message = errorMessage(reason);
      throw Object.assign(createMissingDatabaseDumpToolError(command), { message, userMessage: message });
    });
    // Without a substitute, the error of the first run is the one to report.
    if (!tool) throw error;
    const { env, source, toolName } = tool;
    // The resolved values come after the spread, so they replace those of the caller.
    await executeDatabaseDumpCommand(tool.command, args, { ...options, env, source, toolName });
  }
}

function canOtherToolHelp(error: unknown): boolean {
  const { desktopInitErrorCode: code } = error as DatabaseError;
  return code === DATABASE_DUMP_TOOL_MISSING_ERROR_CODE || code === DATABASE_DUMP_CLIENT_VERSION_MISMATCH_ERROR_CODE;
}
