import { realpath } from "node:fs/promises";
import { isAbsolute, join } from "node:path";
import { isInFolder } from "../plan/setup-artifact-source.ts";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { readRawEnvFileValues } from "./read-raw-env-file-values.ts";

/** Where the settings of a project's databases are looked up. */
export interface DatabasePlace {
  /** The variables of the user's login shell. */
  databaseEnv: NodeJS.ProcessEnv;
  homeDir: string;
  /** The folder to which the paths of env files are relative. */
  repoRoot: string;
}

interface DatabaseValueSource extends DatabasePlace {
  candidate: DatabaseCandidate;
  role: string;
  /** Ignores values that don't come from the project itself. */
  isProjectOnly?: boolean;
}

interface DatabaseValue {
  value: string;
  /** Whether the value comes from the person's shell, or from a file outside of the project. */
  isPersonal: boolean;
}

/** The first value that a candidate has for a role such as "host". Throws if an env file can't be read. */
export async function getDatabaseValueForRole(source: DatabaseValueSource): Promise<string | null> {
  return (await findDatabaseValue(source))?.value ?? null;
}

/** Like `getDatabaseValueForRole`, but also tells whether the value is the person's own. */
export async function findDatabaseValue(source: DatabaseValueSource): Promise<DatabaseValue | null> {
  const { candidate, databaseEnv, isProjectOnly, role } = source;
  for (const ref of candidate.source.refs) {
    if (ref.role !== role || (ref.kind !== "env_var" && ref.kind !== "env_file")) continue;
    const ownValue = ref.kind === "env_var" && Object.hasOwn(databaseEnv, ref.value) && databaseEnv[ref.value];
    if (ownValue && !isProjectOnly) return { value: ownValue, isPersonal: true };
    const found = await readDatabaseEnvFileValue(source, ref.value);
    if (found) return found;
  }
  return null;
}

/**
 * Looks up a variable in the env file that `value` names, as in ".env:DB_URL". If `value` names no file, searches all
 * env files of the candidate.
 */
async function readDatabaseEnvFileValue(source: DatabaseValueSource, value: string): Promise<DatabaseValue | null> {
  const ref = parseEnvFileRef(value);
  if (ref) return readValue(source, ref);
  const name = value.trim();
  const files = source.candidate.source.refs.filter(({ kind, role }) => kind === "env_file" && role === "env_file");
  for (const { value: filePath } of name ? files : []) {
    const found = await readValue(source, { filePath, name });
    if (found) return found;
  }
  return null;
}

async function readValue(source: DatabaseValueSource, ref: EnvFileRef): Promise<DatabaseValue | null> {
  const path = resolveLocalReferencePath(source, ref.filePath);
  const value = path && (await readRawEnvFileValues(path, { dropsComments: true })).get(ref.name);
  if (!value) return null;
  // Compares real paths, since a link in the project may lead to any file.
  const isPersonal = !isInFolder(await realpath(source.repoRoot), await realpath(path));
  return isPersonal && source.isProjectOnly ? null : { value, isPersonal };
}

interface EnvFileRef {
  filePath: string;
  name: string;
}

function parseEnvFileRef(value: string): EnvFileRef | null {
  const text = value.trim();
  const colon = text.lastIndexOf(":");
  if (colon <= 0 || colon === text.length - 1) return null;
  return { filePath: text.slice(0, colon), name: text.slice(colon + 1) };
}

function resolveLocalReferencePath({ homeDir, repoRoot }: DatabasePlace, value: string): string | null {
  const path = value.trim();
  if (path.startsWith("~/")) return join(homeDir, path.slice(2));
  if (isAbsolute(path)) return path;
  return isSafeRelativePath(path) ? join(repoRoot, normalizeRepoRelativePath(path)) : null;
}
