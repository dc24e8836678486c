import type { DatabaseFailureKind } from "./database-failure-kind.ts";
import type { DatabaseDumpToolName } from "./resolve-database-dump-command.ts";

/** The tools' messages for each kind of failure. The first rule that matches counts. */
const RULES: Record<DatabaseDumpToolName, [kind: DatabaseFailureKind, ...patterns: string[]][]> = {
  pg_dump: [
    ["host_unresolved", "could not translate host name"],
    // The last pattern also matches if the server's socket is missing.
    ["connection_refused", "connection to server…failed:…connection refused", "is the server running"],
    ["authentication_failed", "authentication failed for user", 'fatal:  role "…" does not exist'],
    ["password_missing", "no password supplied"],
    ["database_missing", "database … does not exist"],
    ["permission_denied", "permission denied"],
  ],
  mysqldump: [
    ["host_unresolved", "unknown …server host", "name or service not known", "nodename nor servname provided"],
    // MySQL's tools say "MySQL server", and MariaDB's no longer do.
    ["connection_refused", "can't connect to …server", "cannot connect to …server", "connection refused"],
    // Older tools write "insufficent".
    ["permission_denied", "access denied for user…to database", "insufficient privileges", "insufficent privileges"],
    ["password_missing", "access denied for user…using password: no"],
    ["authentication_failed", "access denied for user"],
    ["database_missing", "unknown database"],
    ["permission_denied", "command denied to user", "permission denied"],
  ],
};

export function classifyDatabaseDumpFailure({
  stderr,
  toolName,
}: {
  stderr: string;
  toolName: DatabaseDumpToolName;
}): DatabaseFailureKind {
  const rule = RULES[toolName].find(([, ...patterns]) => patterns.some((pattern) => holds(stderr, pattern)));
  return rule?.[0] ?? "unknown";
}

/**
 * Whether the output contains the pattern, in any letter case; "…" stands for any text. A regular expression would take
 * hours on a long text that nearly matches.
 */
export function holds(stderr: string, pattern: string): boolean {
  const text = stderr.toLowerCase();
  let end = 0;
  return pattern.split("…").every((part) => {
    const start = text.indexOf(part, end);
    end = start + part.length;
    return start >= 0;
  });
}
