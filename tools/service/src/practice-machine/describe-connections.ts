import { getDatabaseValueForRole } from "@orvane/init-prep/databases/get-database-value-for-role";
import type { RestoredDatabase } from "./restore-databases.ts";
import type { PostgresServer } from "./start-postgres.ts";

/**
 * The variables by which the project's programs find the restored databases. Its environment files still name the
 * person's own databases; most programs prefer variables.
 */
export async function describeConnections({
  databases,
  homeDir,
  projectRoot,
  server: { env },
}: {
  databases: readonly RestoredDatabase[];
  homeDir: string;
  projectRoot: string;
  server: Pick<PostgresServer, "env">;
}): Promise<Record<string, string>> {
  const { PGHOST: host, PGPASSWORD: password, PGPORT: port, PGUSER: username } = env;
  const variables: Record<string, string> = { ...env };
  for (const { candidate, name } of databases) {
    const place = { databaseEnv: {}, homeDir, repoRoot: projectRoot };
    const known = await getDatabaseValueForRole({ candidate, role: "url", ...place }).catch(() => null);
    // The URL keeps its scheme and options: they are for the project's driver.
    const url = URL.parse(known ?? "") ?? new URL("postgres://localhost");
    Object.assign(url, { hostname: host, port, username, password, pathname: encodeURIComponent(name) });
    const values: Record<string, string> = { database: name, host, password, port, url: url.href, username };
    for (const { role, value } of candidate.source.refs) {
      if (values[role]) variables[value.slice(value.lastIndexOf(":") + 1)] = values[role];
    }
  }
  return variables;
}
