import { findPackageJSON } from "node:module";
import { dirname, join } from "node:path";
import { type NpmCliInvocation, resolveNpmCliInvocation } from "@orvane/forgebay-core/npm-invocation";
import { resolveDesktopDevRepoRoot } from "../foundation/development-repository.ts";
import { resolveManagedCodexNodeCommandOptions } from "./build-managed-codex-command.ts";

export const MANAGED_CODEX_INSTALL_RESOURCE_NAME = "managed-codex-install";

export interface ManagedCodexInstallSource {
  isPackaged: boolean;
  resourcesPath: string | undefined;
}

export interface ManagedCodexInstallInvocation extends NpmCliInvocation {
  env: NodeJS.ProcessEnv;
  /** Node's own options, which go before everything else. */
  nodeArgs: string[];
}

/** How npm is started: the one that the client brings along, or in development the computer's own. */
export function resolveManagedCodexInstallInvocation(source: ManagedCodexInstallSource): ManagedCodexInstallInvocation {
  const { nodeExecutable } = resolveManagedCodexNodeCommandOptions(source);
  if (!source.isPackaged) {
    return { ...resolveNpmCliInvocation({ nodePath: nodeExecutable }), env: process.env, nodeArgs: [] };
  }
  const ownOnly = { ...process.env, npm_execpath: "", npm_node_execpath: "", NODE: "" };
  const npm = resolveNpmCliInvocation({ env: ownOnly, nodePath: nodeExecutable });
  const [script] = npm.argsPrefix;
  if (!script) return { ...npm, env: process.env, nodeArgs: [] };
  const env = { ...process.env, npm_execpath: script, npm_node_execpath: nodeExecutable, NODE: nodeExecutable };
  // npm runs in a process of its own, which has to load the system's certificates itself.
  return { ...npm, env, nodeArgs: ["--use-system-ca"] };
}

/** The folder with the package manifest and the lock file. */
export function resolveManagedCodexInstallManifestDir({
  isPackaged,
  resourcesPath,
}: ManagedCodexInstallSource): string {
  if (isPackaged) return join(resourcesPath ?? "", MANAGED_CODEX_INSTALL_RESOURCE_NAME);
  const appDir = dirname(findPackageJSON(".", import.meta.filename)!);
  const assets = join(resolveDesktopDevRepoRoot({ appDir }), "shared/forgebayCore/assets");
  return join(assets, MANAGED_CODEX_INSTALL_RESOURCE_NAME);
}
