import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import type { DatabaseDumpsManifest } from "@orvane/init-prep/databases/create-database-payloads";
import { findPostgresProgram } from "../../../find-postgres-program.ts";
import type { PostgresServer } from "./start-postgres.ts";

const run = promisify(execFile);

/** Restores the dumps that a bundle's folder "database" names, each under its database's own name, which must be free. */
export async function restoreDatabases({
  databaseDir,
  server,
}: {
  databaseDir: string;
  server: Pick<PostgresServer, "env">;
}): Promise<void> {
  const manifest: DatabaseDumpsManifest = JSON.parse(await readFile(join(databaseDir, "database-dumps.json"), "utf8"));
  for (const { candidate, dumpPath } of manifest.entries) {
    const { commandFamily } = candidate.restoreHint;
    if (commandFamily !== "pg_restore") throw new Error(`A practice machine has nothing to run ${commandFamily} on.`);
    // The users who own things here don't exist there.
    const options = ["--create", "--no-owner", "--no-privileges", "--exit-on-error", "--dbname=postgres"];
    await run(findPostgresProgram("pg_restore"), [...options, join(databaseDir, dumpPath)], {
      env: { ...process.env, ...server.env },
    });
  }
}
