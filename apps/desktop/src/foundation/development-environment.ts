import { readFileSync } from "node:fs";
import { join } from "node:path";
import { parseEnv } from "node:util";
import { resolveDesktopDevRepoRoot } from "./development-repository.ts";
import {
  CONTROL_PLANE_URL_VARIABLES,
  CONVEX_URL_VARIABLES,
  deriveControlPlaneUrlFromConvexUrl,
  readFirstVariable,
} from "./service-urls.ts";

export const CONVEX_TARGET_ENV_BASENAME = ".convex-target.env";
/** Files of the repository that set an unpackaged run's environment; earlier ones win. */
export const ENV_FILES = [CONVEX_TARGET_ENV_BASENAME, ".env.local", ".env"];
/** If any of these variables is set in the environment, the files aren't read. */
export const BACKEND_VARIABLES = [...CONTROL_PLANE_URL_VARIABLES, ...CONVEX_URL_VARIABLES, "CONVEX_DEPLOYMENT"];

/** Fills the environment of an unpackaged run from the repository's own files, unless a service URL is already set. */
export function loadDesktopControlPlaneEnv({
  appDir,
  env = process.env,
  isPackaged,
}: {
  appDir: string;
  env?: NodeJS.ProcessEnv;
  isPackaged: boolean;
}): void {
  if (isPackaged || !appDir?.trim() || readFirstVariable(env, BACKEND_VARIABLES)) return;

  const repoRoot = resolveDesktopDevRepoRoot({ appDir, env });
  for (const file of ENV_FILES) {
    for (const [name, value] of Object.entries(readEnvFile(join(repoRoot, file)))) env[name] ??= value;
  }

  const convexUrl = readFirstVariable(env, CONVEX_URL_VARIABLES);
  if (!convexUrl) return;
  // Derives the control plane from the backend in use: files such as `.env` may name another backend's.
  const controlPlaneUrl = deriveControlPlaneUrlFromConvexUrl(convexUrl);
  for (const name of [...CONTROL_PLANE_URL_VARIABLES, "EXPO_PUBLIC_CONTROL_PLANE_URL"]) env[name] = controlPlaneUrl;
}

function readEnvFile(path: string): NodeJS.Dict<string> {
  try {
    return parseEnv(readFileSync(path, "utf8"));
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === "ENOENT") return {};
    throw error;
  }
}
