import { homedir } from "node:os";
import { join } from "node:path";
import {
  type AccountPlace,
  resolveForgebayAccountCodexAuthHome,
  resolveForgebayAccountCodexDir,
} from "@orvane/forgebay-core/account-paths";
import { DEV_STATE_ROOT, PROD_STATE_ROOT } from "../foundation/main-log.ts";

/** The only version that the client installs and runs. */
export const MANAGED_CODEX_VERSION = "0.166.0";

export interface ManagedCodexPlace {
  /** The account that the folders belong to. Without it, they belong to none. */
  accountScope?: AccountPlace["accountScope"] | null;
  homeDir?: string;
  isPackaged: boolean;
}

export function resolveManagedCodexRootDir({
  accountScope,
  homeDir = homedir(),
  isPackaged,
}: ManagedCodexPlace): string {
  if (accountScope) return resolveForgebayAccountCodexDir({ accountScope, homeDir });
  return join(homeDir, isPackaged ? PROD_STATE_ROOT : DEV_STATE_ROOT, "codex");
}

/** `CODEX_HOME` of the person's own sign-in. */
export function resolveManagedCodexAuthHomeDir(place: ManagedCodexPlace): string {
  const { accountScope, homeDir } = place;
  if (accountScope) return resolveForgebayAccountCodexAuthHome({ accountScope, homeDir });
  return join(resolveManagedCodexRootDir(place), "auth");
}

export function resolveManagedCodexVersionsDir(place: ManagedCodexPlace): string {
  return join(resolveManagedCodexRootDir(place), "versions");
}

export function resolveManagedCodexVersionDir(place: ManagedCodexPlace): string {
  return join(resolveManagedCodexVersionsDir(place), MANAGED_CODEX_VERSION);
}

/** The script that runs as the CLI. */
export function resolveManagedCodexEntrypointPath(versionDir: string): string {
  return join(versionDir, "node_modules/@openai/codex/bin/codex.js");
}

/** The launcher that npm creates for the script; the client only checks that it exists. */
export function resolveManagedCodexLauncherPath(versionDir: string, platform = process.platform): string {
  return join(versionDir, "node_modules/.bin", platform === "win32" ? "codex.cmd" : "codex");
}
