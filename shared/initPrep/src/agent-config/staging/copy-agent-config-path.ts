import { copyFileSync, mkdirSync, statSync } from "node:fs";
import { mkdir, realpath } from "node:fs/promises";
import { dirname, join, sep } from "node:path";
import type { CopyInventory } from "../../bundle/create-entry-copier.ts";
import { isAppleDoubleSidecarFile } from "../../git/is-apple-double-sidecar-file.ts";
import type { AgentConfigFileWarning } from "../agent-config-item.ts";
import { isMissing } from "../scan/read-file-if-exists.ts";
import { walkAgentConfigFiles } from "../scan/walk-agent-config-files.ts";

/**
 * Copies a file or a folder, with symlinks replaced by their targets. Returns false if nothing was copied.
 * Call it in a worker: it blocks its thread while it copies.
 */
export async function copyAgentConfigPath({
  sourcePath,
  destinationPath,
  inventoryAccumulator,
  inventoryDisplayPath,
  inventoryKind,
  onWarning,
}: CopyInventory & {
  sourcePath: string;
  destinationPath: string;
  onWarning(warning: AgentConfigFileWarning): void;
}): Promise<boolean> {
  let copied = false;
  await mkdir(dirname(destinationPath), { recursive: true, mode: 0o700 });
  // Skips links to a folder that holds the copy, which would then grow for ever.
  const enclosingFolder = await realpath(dirname(destinationPath));
  for await (const entry of walkAgentConfigFiles({ sourcePath, enclosingFolder, onWarning })) {
    const destination = join(destinationPath, entry.relativePath);
    if (entry.stat.isDirectory()) {
      mkdirSync(destination, { recursive: true, mode: 0o700 });
    } else {
      // Sockets can't be copied, and a pipe would keep its reader waiting for ever.
      if (!entry.stat.isFile() || (await isAppleDoubleSidecarFile(entry.sourcePath))) continue;
      try {
        copyFileSync(entry.sourcePath, destination);
      } catch (error) {
        // A tool may have deleted the file since its folder was listed.
        if (isMissing(error)) continue;
        throw error;
      }
      inventoryAccumulator?.addInventoryFile({
        kind: inventoryKind,
        path: [inventoryDisplayPath, ...entry.relativePath.split(sep)].filter(Boolean).join("/"),
        // The source may have grown meanwhile.
        sizeBytes: statSync(destination).size,
      });
    }
    copied = true;
  }
  return copied;
}
