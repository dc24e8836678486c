import { access, constants, readFile } from "node:fs/promises";
import { join } from "node:path";
import { isDirectory } from "@orvane/forgebay-core/copy-if-missing";
import { isRecord } from "@orvane/forgebay-core/read-value";
import { runProgram } from "@orvane/forgebay-core/run-program";

export const MANAGED_POSTGRES_TOOLS_RELEASE_SCHEMA_VERSION = 1;
const MANAGED_POSTGRES_RUN_CHECK_TIMEOUT_MS = 10_000;
/** Tried in this order on any distribution. The first whose program runs here is used. */
const MANAGED_POSTGRES_LINUX_TARGETS = ["ubuntu24.04", "ubuntu22.04", "el9", "el8"];

export interface ManagedPostgresDumpTool {
  command: string;
  env: NodeJS.ProcessEnv;
  source: "managed";
  toolName: "pg_dump";
  version: string;
}

/** Resolves to null if the client doesn't include this tool. Throws if the included tool doesn't work. */
export type ManagedPostgresDumpToolResolver = (request: {
  command: string;
  env: NodeJS.ProcessEnv;
}) => Promise<ManagedPostgresDumpTool | null>;

export interface ManagedPostgresToolsPlace {
  /** The folder "postgres-tools" that comes with the client. */
  resourceRoot: string;
  platform?: NodeJS.Platform;
  arch?: string;
}

/** Finds the client's own pg_dump for this computer. */
export function createManagedPostgresDumpToolResolver({
  resourceRoot,
  platform = process.platform,
  arch = process.arch,
}: ManagedPostgresToolsPlace): ManagedPostgresDumpToolResolver {
  return async function resolveManagedPostgresDumpTool({ command, env }) {
    const targets = command === "pg_dump" ? resolveManagedPostgresTargets({ platform, arch }) : [];
    const version = targets.length > 0 ? await readManagedPostgresVersion(resourceRoot) : null;
    if (!version) return null;
    for (const [index, target] of targets.entries()) {
      const folder = join(resourceRoot, target);
      // A build may include only the first target.
      if (index > 0 && !(await isDirectory(folder))) continue;
      const tool = { command: join(folder, "bin/pg_dump"), env: { ...env } };
      await assertIsComplete(tool.command, constants.X_OK);
      if (platform === "linux") {
        const libraries = join(folder, "lib");
        await assertIsComplete(join(libraries, "libpq.so.5"), constants.R_OK);
        tool.env.LD_LIBRARY_PATH = [libraries, env.LD_LIBRARY_PATH].filter(Boolean).join(":");
      }
      if (await runsOnThisComputer(tool)) return { ...tool, source: "managed", toolName: "pg_dump", version };
    }
    throw new Error(
      "The PostgreSQL tools included with Orvane can't run on this computer. Install pg_dump, make sure it is available on PATH, then retry the database copy.",
    );
  };
}

/** The folders in which a tool for this kind of computer may lie. */
export function resolveManagedPostgresTargets({ platform, arch }: { platform: NodeJS.Platform; arch: string }) {
  if (arch !== "x64" && arch !== "arm64") return [];
  if (platform === "darwin") return ["darwin-universal"];
  return platform === "linux" ? MANAGED_POSTGRES_LINUX_TARGETS.map((name) => `linux-${arch}-${name}`) : [];
}

/** Null when the client was built without the tools. */
async function readManagedPostgresVersion(resourceRoot: string): Promise<string | null> {
  let release: unknown;
  try {
    release = JSON.parse(await readFile(join(resourceRoot, "release.json"), "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return null;
    throw createBrokenToolsError("are damaged");
  }
  const { postgresVersion, schemaVersion } = isRecord(release) ? release : {};
  const isKnown = schemaVersion === MANAGED_POSTGRES_TOOLS_RELEASE_SCHEMA_VERSION;
  if (isKnown && typeof postgresVersion === "string" && /^[1-9]\d*\.\d+$/.test(postgresVersion)) return postgresVersion;
  throw createBrokenToolsError("have invalid release metadata");
}

async function assertIsComplete(path: string, mode: number): Promise<void> {
  await access(path, mode).catch(() => {
    throw createBrokenToolsError("are incomplete");
  });
}

function createBrokenToolsError(state: string): Error {
  return new Error(`The PostgreSQL tools included with Orvane ${state}. Update or reinstall Orvane, then retry.`);
}

async function runsOnThisComputer({ command, env }: Pick<ManagedPostgresDumpTool, "command" | "env">) {
  try {
    const { exitCode } = await runProgram(command, ["--version"], {
      env,
      timeoutMs: MANAGED_POSTGRES_RUN_CHECK_TIMEOUT_MS,
    });
    return exitCode === 0;
  } catch {
    return false;
  }
}
