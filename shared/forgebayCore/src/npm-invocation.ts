import { existsSync } from "node:fs";
import { dirname, join } from "node:path";

export interface NpmCliInvocation {
  /** A node or an npm executable. */
  command: string;
  /** Goes before npm's own arguments. */
  argsPrefix: string[];
  displayCommand: string;
}

/** How to start npm on this computer: the one that the environment names, else the one beside the Node runtime. */
export function resolveNpmCliInvocation({
  env = process.env,
  nodePath = process.execPath,
  platform = process.platform,
}: {
  env?: NodeJS.ProcessEnv;
  nodePath?: string;
  platform?: NodeJS.Platform;
} = {}): NpmCliInvocation {
  const readPath = (name: string) => {
    const path = env[name]?.trim();
    return path && existsSync(path) ? path : null;
  };
  const runtime = readPath("npm_node_execpath") ?? readPath("NODE") ?? nodePath;
  const runtimeDir = dirname(runtime);

  // Prefers npm's script: on Windows, it lies beside node.exe, and npm.cmd can't be started without a shell.
  const bundledScripts = ["lib", "."].map((folder) => join(runtimeDir, folder, "node_modules/npm/bin/npm-cli.js"));
  const script = readPath("npm_execpath") ?? bundledScripts.find(existsSync);
  if (script) return { command: runtime, argsPrefix: [script], displayCommand: `${runtime} ${script}` };

  const npm = join(runtimeDir, platform === "win32" ? "npm.cmd" : "npm");
  if (existsSync(npm)) return { command: npm, argsPrefix: [], displayCommand: npm };
  throw new Error(
    `Unable to locate npm for managed Codex install. Expected npm_execpath in the process environment, a bundled npm CLI next to ${runtime}, or a sibling npm executable next to ${runtime}.`,
  );
}
