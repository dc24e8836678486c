import { randomUUID } from "node:crypto";
import { readdirSync } from "node:fs";
import { access, constants, copyFile, mkdir, readdir, realpath, rename, rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { flushFiles } from "@orvane/forgebay-core/flush-files";
import { ensurePrivateFolder, PRIVATE_FILE } from "@orvane/forgebay-core/private-file";
import { removeOlderManagedCodexVersions } from "@orvane/forgebay-core/remove-older-managed-codex-versions";
import { throwIfDesktopAgentAuthCanceled } from "../sign-in/desktop-agent-auth-cancellation.ts";
import {
  type ManagedCodexInstallSource,
  resolveManagedCodexInstallInvocation,
  resolveManagedCodexInstallManifestDir,
} from "./managed-codex-install-source.ts";
import {
  MANAGED_CODEX_VERSION,
  resolveManagedCodexEntrypointPath,
  resolveManagedCodexLauncherPath,
} from "./managed-codex-paths.ts";
import { formatCommandFailure, runCommandCaptured } from "./run-command-captured.ts";

export const LOG_TAG = "[desktop-managed-codex]";
export const MANAGED_CODEX_INSTALL_TIMEOUT_MS = 5 * 60_000;
/** Extra time once the program begins to arrive: 172 MB take longer on a slow connection. */
const MORE_TIME_MS = 55 * 60_000;
const STAGE_PREFIX = ".tmp-";
export const MANAGED_CODEX_INSTALL_MANIFEST_FILES = ["package.json", "package-lock.json"];

interface InstallOptions extends ManagedCodexInstallSource {
  signal?: AbortSignal | null;
}

/** Puts a new installation in place of whatever lies in the version's folder, and removes older versions. */
export async function installManagedCodexVersion({
  versionDir,
  ...options
}: InstallOptions & { versionDir: string }): Promise<void> {
  const { signal } = options;
  // Resolves symlinks: with one in the path, npm thinks that the folder belongs to another project.
  const versionsDir = await realpath(await ensurePrivateFolder(dirname(versionDir)));
  await removeAbandonedStages(versionsDir);
  const stageDir = join(versionsDir, `${STAGE_PREFIX}${MANAGED_CODEX_VERSION}-${randomUUID().slice(0, 8)}`);
  await mkdir(stageDir, { mode: PRIVATE_FILE.folderMode });
  try {
    await installManagedCodex(stageDir, options);
    await flushFiles(stageDir);
    throwIfDesktopAgentAuthCanceled(signal);
    await remove(versionDir);
    throwIfDesktopAgentAuthCanceled(signal);
    await promoteManagedCodexStage(stageDir, versionDir);
  } finally {
    await remove(stageDir);
  }
  await access(resolveManagedCodexLauncherPath(versionDir), constants.X_OK);
  await access(resolveManagedCodexEntrypointPath(versionDir), constants.R_OK);
  await pruneOlderVersions(versionsDir);
  throwIfDesktopAgentAuthCanceled(signal);
}

/** Removes what a killed client has left, about 440 MB. This client's installations take turns, so none is its own. */
async function removeAbandonedStages(versionsDir: string): Promise<void> {
  const names = await readdir(versionsDir);
  const stages = names.filter((name) => name.startsWith(STAGE_PREFIX));
  await Promise.all(stages.map((name) => remove(join(versionsDir, name))));
}

async function installManagedCodex(stageDir: string, { signal, ...source }: InstallOptions): Promise<void> {
  const { argsPrefix, command, displayCommand, env, nodeArgs } = resolveManagedCodexInstallInvocation(source);
  const manifestDir = resolveManagedCodexInstallManifestDir(source);
  await Promise.all(
    MANAGED_CODEX_INSTALL_MANIFEST_FILES.map((file) => copyFile(join(manifestDir, file), join(stageDir, file))),
  );
  const args = buildManagedCodexInstallArgs(stageDir);
  // The program itself is an optional package, one for each kind of computer.
  const programDir = join(stageDir, `node_modules/@openai/codex-${process.platform}-${process.arch}`);
  const result = await runCommandCaptured(command, [...nodeArgs, ...argsPrefix, ...args], {
    env,
    // There is no extra time if nothing has arrived: npm would wait for ever for a silent proxy or registry.
    findMoreTimeMs: () => (hasFiles(programDir) ? MORE_TIME_MS : 0),
    signal,
    timeoutMs: MANAGED_CODEX_INSTALL_TIMEOUT_MS,
  });
  if (result.code !== 0) throw new Error(formatCommandFailure({ ...result, command: displayCommand, args }));
  // Fails if the program is missing: npm succeeds even if it can't load an optional package.
  await access(programDir);
}

function hasFiles(folder: string): boolean {
  try {
    return readdirSync(folder).length > 0;
  } catch {
    return false;
  }
}

function buildManagedCodexInstallArgs(stageDir: string): string[] {
  const quiet = ["--loglevel=error", "--progress=false", "--no-audit", "--no-fund"];
  // Overrides the user's own npm settings, since the files have to lie where the client looks for them.
  const layout = ["--install-strategy=hoisted", "--bin-links=true"];
  return ["ci", "--prefix", stageDir, "--include=optional", "--ignore-scripts", ...layout, ...quiet];
}

async function promoteManagedCodexStage(stageDir: string, versionDir: string): Promise<void> {
  try {
    await rename(stageDir, versionDir);
  } catch (error) {
    // Another client was faster, and what it has put there is the same.
    if (!["EEXIST", "ENOTEMPTY"].includes((error as NodeJS.ErrnoException).code ?? "")) throw error;
  }
}

/** Older versions only take disk space, so a failure to remove them is only logged. */
async function pruneOlderVersions(versionsDir: string): Promise<void> {
  try {
    const removedVersions = await removeOlderManagedCodexVersions({
      currentVersion: MANAGED_CODEX_VERSION,
      versionsDir,
    });
    if (removedVersions.length > 0) console.info(LOG_TAG, { status: "removed_old_versions", removedVersions });
  } catch (error) {
    console.warn(LOG_TAG, { status: "remove_old_versions_failed", error: errorMessage(error) });
  }
}

function remove(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3 }).catch(() => {});
}
