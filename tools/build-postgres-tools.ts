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

/** Parts of the C library, which aren't copied: they fit only the system that they belong to. */
const C_LIBRARY = /^lib(c|dl|m|pthread|resolv|rt)\.so/;

/** Copies this computer's pg_dump, with its libraries, into the client. If there is none, the client goes without. */
export async function buildPostgresTools(place: PostgresToolsPlace): Promise<void> {
  const program = findPostgresProgram("pg_dump");
  const [target] = resolveManagedPostgresTargets(process);
  if (!isAbsolute(program) || !target) return;
  const [version, libraries] = await Promise.all([run(program, ["--version"]), run("ldd", [program])]);
  const [postgresVersion] = /\d+\.\d+/.exec(version.stdout) ?? [];
  if (!postgresVersion) return;
  const folder = resolvePostgresToolsDir(place);
  await replaceFile(join(folder, target, "bin/pg_dump"), await readFile(program), { mode: 0o755 });
  for (const [, name = "", path = ""] of libraries.stdout.matchAll(/(\S+) => (\/\S+)/g)) {
    if (!C_LIBRARY.test(name)) await replaceFile(join(folder, target, "lib", name), await readFile(path));
  }
  await replaceFile(join(folder, "release.json"), JSON.stringify({ schemaVersion: 1, postgresVersion }));
}
