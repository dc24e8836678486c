import { basename, dirname, resolve } from "node:path";

interface DevelopmentRun {
  appDir: string;
  env?: NodeJS.ProcessEnv;
}

/** Root of the repository that an unpackaged run was started from. */
export function resolveDesktopDevRepoRoot(run: DevelopmentRun): string {
  return resolve(resolveDesktopDevAppDir(run), "..", "..");
}

export function resolveDesktopDevAppDir({ appDir, env = process.env }: DevelopmentRun): string {
  // Prefers the package whose script npm runs: Electron may report another app path.
  const manifest = env.npm_package_json?.trim() ?? "";
  const manifestDir = dirname(manifest);
  const isDesktopApp =
    basename(manifest) === "package.json" &&
    basename(manifestDir) === DESKTOP_APP_FOLDER &&
    basename(dirname(manifestDir)) === "apps";
  return isDesktopApp ? manifestDir : appDir;
}

const DESKTOP_APP_FOLDER = "desktop";
