import { access, constants, readFile } from "node:fs/promises";
import { join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { takeTurnAt } from "@orvane/forgebay-core/git-access/take-turn-at";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { untilAborted } from "@orvane/forgebay-core/time-limit";
import { throwIfDesktopAgentAuthCanceled } from "../sign-in/desktop-agent-auth-cancellation.ts";
import { installManagedCodexVersion, LOG_TAG } from "./install-managed-codex-version.ts";
import {
  MANAGED_CODEX_VERSION,
  type ManagedCodexPlace,
  resolveManagedCodexEntrypointPath,
  resolveManagedCodexVersionDir,
} from "./managed-codex-paths.ts";

export const MANAGED_CODEX_INSTALL_FAILED_MESSAGE = "Orvane couldn’t install Codex on this computer. Try again.";

export interface ManagedCodexLauncherOptions extends ManagedCodexPlace {
  /** Called with true when an installation begins or is waited for, and with false when it ends. */
  onInstallingChange?: ((isInstalling: boolean) => void) | null;
  resourcesPath?: string;
  signal?: AbortSignal | null;
}

/** Gives the path of the CLI's entry script, and installs the CLI first where it is missing. */
export async function ensureManagedCodexLauncher({
  onInstallingChange,
  resourcesPath = process.resourcesPath,
  signal,
  ...place
}: ManagedCodexLauncherOptions): Promise<string> {
  throwIfDesktopAgentAuthCanceled(signal);
  const versionDir = resolveManagedCodexVersionDir(place);
  const entryPath = resolveManagedCodexEntrypointPath(versionDir);
  const isInstalled = await isVersionInstalled(versionDir);
  throwIfDesktopAgentAuthCanceled(signal);
  if (isInstalled) return entryPath;

  onInstallingChange?.(true);
  try {
    await takeInstallTurn();
    return entryPath;
  } catch (error) {
    throwIfDesktopAgentAuthCanceled(signal);
    console.warn(LOG_TAG, { status: "install_failed", error: errorMessage(error) });
    throw new Error(MANAGED_CODEX_INSTALL_FAILED_MESSAGE, { cause: error });
  } finally {
    onInstallingChange?.(false);
  }

  /** Installs the CLI after other installations: two at once would each remove what the other has just put in place. */
  async function takeInstallTurn(): Promise<void> {
    const begun = Promise.withResolvers<void>();
    const turn = takeTurnAt(versionDir, async () => {
      begun.resolve();
      throwIfDesktopAgentAuthCanceled(signal);
      if (await isVersionInstalled(versionDir)) return;
      await installManagedCodexVersion({ isPackaged: place.isPackaged, resourcesPath, signal, versionDir });
    });
    // Prevents an unhandled rejection: after a cancellation, nobody awaits the turn any more.
    turn.catch(() => {});
    if (signal) await untilAborted(begun.promise, signal);
    await turn;
  }
}

async function isVersionInstalled(versionDir: string): Promise<boolean> {
  if ((await readManagedCodexInstalledVersion(versionDir)) !== MANAGED_CODEX_VERSION) return false;
  return access(resolveManagedCodexEntrypointPath(versionDir), constants.R_OK).then(
    () => true,
    () => false,
  );
}

/** The version in the folder; null if its manifest is missing or damaged. */
async function readManagedCodexInstalledVersion(versionDir: string): Promise<string | null> {
  try {
    const manifest = await readFile(join(versionDir, "node_modules/@openai/codex/package.json"), "utf8");
    return readText(readRecord(JSON.parse(manifest)).version) || null;
  } catch {
    return null;
  }
}
