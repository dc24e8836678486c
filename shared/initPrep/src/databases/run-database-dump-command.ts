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

type Options = DumpRunOptions & { databaseDumpToolResolver: ManagedPostgresDumpToolResolver | null };

/** Dumps a database with a tool that fits its server, and in another way where the server doesn't allow the first. */
export async function runDatabaseDumpCommand(
  command: DatabaseDumpToolName,
  args: readonly string[],
  options: Options,
): Promise<void> {
  try {
    await runFittingTool(command, args, options);
  } catch (error) {
    const otherArgs = command === "mysqldump" && findOtherMysqlArgs(args, error as DatabaseError);
    if (!otherArgs) throw error;
    await runDatabaseDumpCommand(command, otherArgs, options);
  }
}

/** Each way once; null when there is none left. */
function findOtherMysqlArgs(args: readonly string[], { desktopDatabaseFailureKind }: DatabaseError): string[] | null {
  const events = args.indexOf("--events");
  // An app's own user may rarely see them.
  if (desktopDatabaseFailureKind === "permission_denied" && events >= 0) return args.toSpliced(events, 1);
  const [host, overTcp] = [args.indexOf("--host=localhost"), "--protocol=TCP"];
  // Without a port, that is the local socket, which a server in a container doesn't have.
  if (desktopDatabaseFailureKind === "connection_refused" && host >= 0 && !args.includes(overTcp)) {
    return args.toSpliced(host, 0, overTcp);
  }
  return null;
}

/** Runs the user's own tool, and another where theirs is missing or too old for the server: for PostgreSQL the client's. */
async function runFittingTool(
  command: DatabaseDumpToolName,
  args: readonly string[],
  { databaseDumpToolResolver, ...options }: Options,
): Promise<void> {
  try {
    return await executeDatabaseDumpCommand(command, args, options);
  } catch (error) {
    if (!canOtherToolHelp(error)) throw error;
    // Many systems have MariaDB's tool by this name alone.
    if (command === "mysqldump") {
      return executeDatabaseDumpCommand("mariadb-dump", args, { ...options, toolName: command });
    }
    if (!databaseDumpToolResolver) throw error;
    const tool = await databaseDumpToolResolver({ command, env: options.env }).catch((reason: unknown) => {
      const message = errorMessage(reason);
      throw Object.assign(createMissingDatabaseDumpToolError(command), { message, userMessage: message });
    });
    if (!tool) throw error;
    const { env, source, toolName } = tool;
    await executeDatabaseDumpCommand(tool.command, args, { ...options, env, source, toolName });
  }
}

function canOtherToolHelp(error: unknown): boolean {
  const { desktopInitErrorCode: code } = error as DatabaseError;
  return code === DATABASE_DUMP_TOOL_MISSING_ERROR_CODE || code === DATABASE_DUMP_CLIENT_VERSION_MISMATCH_ERROR_CODE;
}
