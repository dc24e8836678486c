import { isAbsolute, join } from "node:path";
import type { DatabaseCandidate } from "../plan/setup-plan.ts";
import { isSafeRelativePath, normalizeRepoRelativePath } from "../project/copy-rules.ts";
import { readRawEnvFileValues } from "./read-raw-env-file-values.ts";

/** Where the settings of a project's databases are looked up. */
export interface DatabasePlace {
  /** The variables of the user's login shell. */
  databaseEnv: NodeJS.ProcessEnv;
  homeDir: string;
  /** Paths of env files are relative to it. */
  repoRoot: string;
}

/** The first value that a candidate's references of a role lead to, such as "host". Fails on an env file that can't be read. */
export async function getDatabaseValueForRole({
  candidate,
  databaseEnv,
  role,
  ...folders
}: DatabasePlace & { candidate: DatabaseCandidate; role: string }): Promise<string | null> {
  for (const ref of candidate.source.refs) {
    if (ref.role !== role || (ref.kind !== "env_var" && ref.kind !== "env_file")) continue;
    const ownValue = ref.kind === "env_var" && Object.hasOwn(databaseEnv, ref.value) && databaseEnv[ref.value];
    const value = ownValue || (await readDatabaseEnvFileValue({ ...folders, candidate, value: ref.value }));
    if (value) return value;
  }
  return null;
}

type Folders = Pick<DatabasePlace, "homeDir" | "repoRoot">;

/** Looks up a variable in the env file that the reference names, as in ".env:DATABASE_URL", or in all of the candidate's. */
async function readDatabaseEnvFileValue({
  candidate,
  value,
  ...folders
}: Folders & { candidate: DatabaseCandidate; value: string }): Promise<string | null> {
  const ref = parseEnvFileRef(value);
  if (ref) {
    const path = resolveLocalReferencePath({ ...folders, value: ref.filePath });
    return path ? ((await readRawEnvFileValues(path)).get(ref.name) ?? null) : null;
  }
  const name = value.trim();
  const files = candidate.source.refs.filter(({ kind, role }) => kind === "env_file" && role === "env_file");
  for (const file of name ? files : []) {
    const path = resolveLocalReferencePath({ ...folders, value: file.value });
    const found = path && (await readRawEnvFileValues(path)).get(name);
    if (found) return found;
  }
  return null;
}

function parseEnvFileRef(value: string): { filePath: string; name: string } | null {
  const text = value.trim();
  const colon = text.lastIndexOf(":");
  if (colon <= 0 || colon === text.length - 1) return null;
  return { filePath: text.slice(0, colon), name: text.slice(colon + 1) };
}

function resolveLocalReferencePath({ homeDir, repoRoot, value }: Folders & { value: string }): string | null {
  const path = value.trim();
  if (path.startsWith("~/")) return join(homeDir, path.slice(2));
  if (isAbsolute(path)) return path;
  return isSafeRelativePath(path) ? join(repoRoot, normalizeRepoRelativePath(path)) : null;
}
