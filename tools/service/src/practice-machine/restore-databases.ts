import { execFile } from "node:child_process";
import { copyFile } from "node:fs/promises";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DatabaseDumpsManifest } from "@orvane/init-prep/databases/create-database-payloads";
import type { DatabaseCandidate } from "@orvane/init-prep/plan/setup-plan";
import { findPostgresProgram } from "../../../find-postgres-program.ts";
import { readBundleFiles } from "./bundle-files.ts";
import type { PostgresServer } from "./start-postgres.ts";

const NO_MYSQL =
  "practice machines have no MySQL or MariaDB. Your programs reach this computer's own there if it listens on all interfaces, as in a container.";

export interface RestoredDatabase {
  name: string;
  candidate: DatabaseCandidate;
}

/** A dump that couldn't be restored, or not all of it. */
export interface KeptDump {
  /** The name of the dump's file in the home folder. */
  name: string;
  reason: string;
}

type Server = Pick<PostgresServer, "env" | "query">;

/**
 * Restores the dumps in a bundle's folder "database", each under its database's own name. Copies a dump to the home
 * folder if it can't be restored, or not all of it.
 */
export async function restoreDatabases({
  databaseDir,
  homeDir,
  startServer,
}: {
  databaseDir: string;
  homeDir: string;
  /** Starts a server that has only the standard databases. */
  startServer(): Promise<Server>;
}): Promise<{ databases: RestoredDatabase[]; keptDumps: KeptDump[] }> {
  const bundle = readBundleFiles(databaseDir);
  const { candidates, entries } = bundle.takeManifest<DatabaseDumpsManifest>("database-dumps.json");
  const databases: RestoredDatabase[] = [];
  const keptDumps: KeptDump[] = [];
  let server: Promise<Server> | undefined;
  for (const { candidate, dumpPath } of entries) {
    const summary = candidates.find((each) => each.status === "prepared" && each.dumpPath === dumpPath);
    const dump = bundle.take(dumpPath, summary?.status === "prepared" ? summary.sizeBytes : undefined);
    try {
      if (candidate.restoreHint.commandFamily !== "pg_restore") throw new Error(NO_MYSQL);
      const name = await readDatabaseName(dump);
      if (databases.some((other) => other.name === name)) throw new Error(`another database is called ${name}, too.`);
      server ??= startServer();
      const failure = await restoreDump(dump, name, await server);
      databases.push({ name, candidate });
      if (failure) throw failure;
    } catch (error) {
      const name = basename(dump);
      await copyFile(dump, join(homeDir, name));
      keptDumps.push({ name, reason: readReason(error) });
    }
  }
  bundle.assertAllTaken();
  return { databases, keptDumps };
}

async function readDatabaseName(dump: string): Promise<string> {
  const { stdout: contents } = await run("pg_restore", ["--list", dump]);
  return /^; +dbname: (.*)$/m.exec(contents)![1]!;
}

/** Creates the database in any case, and returns what went wrong with its content. */
async function restoreDump(dump: string, name: string, { env, query }: Server): Promise<Error | null> {
  // The dump's owners don't exist on this server.
  const restore = (...options: string[]) =>
    run("pg_restore", ["--no-owner", "--no-privileges", ...options, dump], env).then(
      () => null,
      (error: Error) => error,
    );
  const replace = name === "postgres" ? ["--clean", "--if-exists"] : [];
  const failure = await restore("--create", ...replace, "--dbname=template1");
  const isThere =
    !failure ||
    (await query(name, "select").then(
      () => true,
      () => false,
    ));
  if (isThere) return failure;
  // `--create` fails, for example, with a locale that this computer lacks.
  await run("createdb", ["--template=template0", "--", name], env);
  // pg_restore could mistake a bare name for a connection string.
  return restore(`--dbname=dbname='${name.replace(/['\\]/g, "\\$&")}'`);
}

function run(program: string, args: string[], env: NodeJS.ProcessEnv = {}) {
  return promisify(execFile)(findPostgresProgram(program), args, {
    env: { ...process.env, ...env, LC_ALL: "C" },
    // No limit: each object whose extension is missing causes an error message.
    maxBuffer: Number.POSITIVE_INFINITY,
  });
}

/** The first error that a program reports, without the program's name and what it was about to do. */
function readReason(error: unknown): string {
  const text = (error as { stderr?: string }).stderr || errorMessage(error);
  return /error: +(?:.*ERROR: +)?(.+)/.exec(text)?.[1] ?? text.split("\n")[0]!;
}
