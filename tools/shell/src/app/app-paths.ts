import { mkdirSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import type { AppPathName } from "../../../../apps/desktop/src/platform/app.ts";

export interface AppPathsInput {
  /** The app's name, also used for its data folder. May change until something is stored there. */
  appName: () => string;
  /** A data folder in place of the one under the app's name. */
  userDataDir?: string;
  platform?: NodeJS.Platform;
  env?: NodeJS.ProcessEnv;
}

/** Where the operating system wants an app's files. */
export function createAppPaths({
  appName,
  userDataDir,
  platform = process.platform,
  env = process.env,
}: AppPathsInput): (name: AppPathName) => string {
  const home = homedir();
  const appData =
    platform === "darwin"
      ? join(home, "Library", "Application Support")
      : platform === "win32"
        ? (env.APPDATA ?? join(home, "AppData", "Roaming"))
        : env.XDG_CONFIG_HOME || join(home, ".config");
  const userData = () => {
    const path = userDataDir || join(appData, appName());
    // Electron promises that this folder exists.
    mkdirSync(path, { recursive: true, mode: 0o700 });
    return path;
  };
  const paths: Record<AppPathName, () => string> = {
    appData: () => appData,
    downloads: () => env.XDG_DOWNLOAD_DIR || join(home, "Downloads"),
    home: () => home,
    logs: () => (platform === "darwin" ? join(home, "Library", "Logs", appName()) : join(userData(), "logs")),
    temp: () => tmpdir(),
    userData,
  };
  return (name) => {
    const path = paths[name];
    if (!path) throw new Error(`Failed to get '${name}' path`);
    return path();
  };
}
