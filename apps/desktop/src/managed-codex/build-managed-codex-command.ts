import { join } from "node:path";

export const PACKAGED_NODE_RUNTIME_RESOURCE_NAME = "node-runtime";

/** The program that runs the CLI's entry script. */
export interface ManagedCodexNodeCommandOptions {
  nodeExecutable: string;
  /**
   * Whether `nodeExecutable` is the client's own program, which has to be told to run a script instead of the client.
   */
  plainScriptMode: boolean;
}

export interface ManagedCodexCommand {
  command: string;
  args: string[];
  env: NodeJS.ProcessEnv;
}

export function buildManagedCodexCommand({
  entryPath,
  args,
  env,
  nodeExecutable = process.execPath,
  plainScriptMode = true,
}: {
  entryPath: string;
  args: readonly string[];
  env: NodeJS.ProcessEnv;
} & Partial<ManagedCodexNodeCommandOptions>): ManagedCodexCommand {
  return {
    command: nodeExecutable,
    args: [entryPath, ...args],
    env: { ...env, ...reachThisComputer(env), ...(plainScriptMode && { ELECTRON_RUN_AS_NODE: "1" }) },
  };
}

/**
 * Excludes this computer from proxies: otherwise, the CLI would use one even to reach the client and the practice
 * service, which listen here. It ignores a "*" in these variables.
 */
function reachThisComputer({ NO_PROXY, no_proxy }: NodeJS.ProcessEnv): NodeJS.ProcessEnv {
  const extend = (hosts?: string) => [hosts, "localhost", "127.0.0.1"].filter(Boolean).join(",");
  // The CLI reads only one of the two variables.
  return { NO_PROXY: extend(NO_PROXY ?? no_proxy), no_proxy: extend(no_proxy ?? NO_PROXY) };
}

export function resolveManagedCodexNodeCommandOptions({
  isPackaged,
  nodeExecutable = process.execPath,
  resourcesPath = process.resourcesPath,
}: {
  isPackaged: boolean;
  nodeExecutable?: string;
  resourcesPath?: string;
}): ManagedCodexNodeCommandOptions {
  if (!isPackaged) return { nodeExecutable, plainScriptMode: true };
  return { nodeExecutable: resolvePackagedDesktopNodeRuntimePath(resourcesPath), plainScriptMode: false };
}

/** Where the build puts a Node with its npm, and the installed client looks for it. */
export function resolvePackagedDesktopNodeRuntimePath(resourcesPath: string | undefined): string {
  if (!resourcesPath?.trim()) throw new Error("The packaged client needs its resources path to find Node.");
  return join(resourcesPath, PACKAGED_NODE_RUNTIME_RESOURCE_NAME, "node");
}
