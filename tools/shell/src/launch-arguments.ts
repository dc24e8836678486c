import { resolve } from "node:path";

export interface LaunchArguments {
  packaged: boolean;
  appDir: string;
  /** The client's own arguments. */
  args: string[];
}

/** Reads `[--packaged] <appDir> [client arguments]`; null if the arguments name no folder. */
export function parseLaunchArguments(argv: readonly string[]): LaunchArguments | null {
  const packaged = argv[0] === "--packaged";
  const [appDir, ...args] = packaged ? argv.slice(1) : argv;
  return appDir ? { packaged, appDir: resolve(appDir), args } : null;
}
