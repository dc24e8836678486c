import { execFile } from "node:child_process";
import { promisify } from "node:util";
import type { DatabaseDumpsManifest } from "@orvane/init-prep/databases/create-database-payloads";
import type { DatabaseCandidate } from "@orvane/init-prep/plan/setup-plan";
import { findPostgresProgram } from "../../../find-postgres-program.ts";
import { readBundleFiles } from "./bundle-files.ts";
import type { PostgresServer } from "./start-postgres.ts";

const run = promisify(execFile);

export interface RestoredDatabase {
  name: string;
  candidate: DatabaseCandidate;
}

/**
 * Restores the dumps that a bundle's folder "database" names, each under its database's own name, which must be free; only
 * "postgres", which every server has from the start, gives way.
 */
export async function restoreDatabases({
  databaseDir,
  server,
}: {
  databaseDir: string;
  server: Pick<PostgresServer, "env">;
}): Promise<RestoredDatabase[]> {
  const bundle = readBundleFiles(databaseDir);
  const { candidates, entries } = bundle.takeManifest<DatabaseDumpsManifest>("database-dumps.json");
  const env = { ...process.env, ...server.env };
  const databases: RestoredDatabase[] = [];
  for (const { candidate, dumpPath } of entries) {
    const { commandFamily } = candidate.restoreHint;
    if (commandFamily !== "pg_restore") throw new Error(`A practice machine has nothing to run ${commandFamily} on.`);
    const summary = candidates.find((each) => each.status === "prepared" && each.dumpPath === dumpPath);
    const dump = bundle.take(dumpPath, summary?.status === "prepared" ? summary.sizeBytes : undefined);
    const { stdout: contents } = await run(findPostgresProgram("pg_restore"), ["--list", dump]);
    const name = /^; +dbname: (.*)$/m.exec(contents)![1]!;
    const replace = name === "postgres" ? ["--clean", "--if-exists"] : [];
    // The users who own things here don't exist there.
    const options = ["--create", ...replace, "--no-owner", "--no-privileges", "--exit-on-error", "--dbname=template1"];
    await run(findPostgresProgram("pg_restore"), [...options, dump], { env });
    databases.push({ name, candidate });
  }
  bundle.assertAllTaken();
  return databases;
}
