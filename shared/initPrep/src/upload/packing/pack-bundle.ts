import { rm } from "node:fs/promises";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { createTarGz } from "./create-tar-gz.ts";
import { type EncryptedBundleResult, encryptBundle } from "./encrypt-bundle.ts";

export interface PackedBundle extends EncryptedBundleResult {
  encryptedPath: string;
}

/** Packs a staged bundle into one encrypted file, which replaces that of an earlier upload. */
export async function packBundle({
  project,
  signal,
  stagingRoot,
}: {
  project: DesktopInitProject;
  signal: AbortSignal;
  stagingRoot: string;
}): Promise<PackedBundle> {
  const folder = resolveBundleDir(project);
  await rm(folder, { recursive: true, force: true });
  const encryptedPath = join(await ensurePrivateFolder(folder), "init-input.tar.gz.enc");
  try {
    const encrypted = await encryptBundle({
      content: createTarGz({ stagingRoot }),
      outputPath: encryptedPath,
      signal,
    });
    return { ...encrypted, encryptedPath };
  } catch (error) {
    // Frees space: on a full disk, this error couldn't be saved in the state.
    await rm(encryptedPath, { force: true });
    signal.throwIfAborted();
    throw (error as NodeJS.ErrnoException).code === "ENOSPC"
      ? Object.assign(error as Error, { userMessage: FULL })
      : error;
  }
}

const FULL = "There isn't enough free disk space to pack the bundle. Free some space, then upload it again.";

/** Holds only files that are made for an upload. */
export function resolveBundleDir(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), "bundle");
}
