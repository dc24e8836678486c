import { execFile } from "node:child_process";
import { readFile } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { promisify } from "node:util";
import { replaceFile } from "@orvane/forgebay-core/replace-file";
import { resolveManagedPostgresTargets } from "@orvane/init-prep/databases/create-managed-postgres-dump-tool-resolver";
import {
  type PostgresToolsPlace,
  resolvePostgresToolsDir,
} from "../apps/desktop/src/projects/resolve-postgres-tools-dir.ts";
import { findPostgresProgram } from "./find-postgres-program.ts";

const run = promisify(execFile);

/** Has this computer's own pg_dump come with the client. Where there is none, the client goes without. */
export async function buildPostgresTools(place: PostgresToolsPlace): Promise<void> {
  const program = findPostgresProgram("pg_dump");
  const [target] = resolveManagedPostgresTargets(process);
  if (!isAbsolute(program) || !target) return;
  const [version, libraries] = await Promise.all([run(program, ["--version"]), run("ldd", [program])]);
  const [postgresVersion] = /\d+\.\d+/.exec(version.stdout) ?? [];
  const [, libpq] = /libpq\.so\.5 => (\S+)/.exec(libraries.stdout) ?? [];
  if (!postgresVersion || !libpq) return;
  const folder = resolvePostgresToolsDir(place);
  await replaceFile(join(folder, target, "bin/pg_dump"), await readFile(program), { mode: 0o755 });
  await replaceFile(join(folder, target, "lib/libpq.so.5"), await readFile(libpq));
  await replaceFile(join(folder, "release.json"), JSON.stringify({ schemaVersion: 1, postgresVersion }));
}
