import { resolve } from "node:path";

export interface LaunchArguments {
  packaged: boolean;
  appDir: string;
  /** What the client gets. */
  args: string[];
}

/** Reads `[--packaged] <appDir> [client arguments]`; null when the folder is missing. */
export function parseLaunchArguments(argv: readonly string[]): LaunchArguments | null {
  const packaged = argv[0] === "--packaged";
  const [appDir, ...args] = packaged ? argv.slice(1) : argv;
  return appDir ? { packaged, appDir: resolve(appDir), args } : null;
}
