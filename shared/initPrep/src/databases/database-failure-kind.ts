/**
 * Holds the text that people read for each recognised cause of a failed dump, and derives the type
 * of the causes from its keys. A new entry therefore adds a kind, and code that still names a
 * removed one no longer compiles.
 */
export const DATABASE_DUMP_FAILURE_USER_MESSAGES = {
  authentication_failed:
    "The database rejected the selected credentials. Check the project’s database settings, then retry.",
  connection_refused:
    "Nothing accepted the connection at the selected host and port. Start the database or update the connection, then retry.",
  database_missing: "The selected database does not exist. Update the database name, then retry.",
  host_unresolved:
    "This computer cannot resolve the selected database host. Use a host-reachable endpoint, then retry.",
  password_missing:
    "The connection needs a password, but the selected credential reference did not provide one. Update the database settings, then retry.",
  permission_denied:
    "The selected database user cannot read the database catalog. Grant dump access or use a different database user, then retry.",
  source_url_missing:
    "The selected database URL wasn’t available from the project environment or an env file. Update the connection or skip this database.",
  timeout: "The database did not respond in time. Start it or make the selected endpoint reachable, then retry.",
} as const;

/**
 * Since "unknown" has no text, it has to be ruled out before the table is read with a value of
 * this type, as `createDatabaseDumpExecutionError` does.
 */
export type DatabaseFailureKind = keyof typeof DATABASE_DUMP_FAILURE_USER_MESSAGES | "unknown";
