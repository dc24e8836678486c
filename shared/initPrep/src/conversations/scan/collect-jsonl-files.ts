/*
 * Walks a folder level by level and returns its `.jsonl` files in sorted order. A folder that
 * can't be read loses its own files but doesn't stop the walk.
 */
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { compareTexts } from "@orvane/forgebay-core/compare-texts";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { isMissing } from "../../agent-config/scan/read-file-if-exists.ts";
import type { AgentThreadImportWarning } from "../agent-thread-import-warning.ts";

/** The transcripts below a folder, which may itself be a link. Doesn't follow links inside it. */
export async function collectJsonlFilesRecursive(
  root: string,
  warnings: AgentThreadImportWarning[],
): Promise<string[]> {
  const files: string[] = [];
  const folders = [root];
  // The loop also reaches folders that are pushed while it runs, so the array serves as a queue.
  for (const folder of folders) {
    for (const entry of await readDirOrWarn(folder, folder === root, warnings)) {
      const path = join(folder, entry.name);
      // An entry describes a link itself, not its target, so links are neither folders nor files
      // here. That prevents endless circles, and pipes drop out too.
      if (entry.isDirectory()) folders.push(path);
      else if (entry.isFile() && entry.name.endsWith(".jsonl")) files.push(path);
    }
  }
  return files.sort(compareTexts);
}

async function readDirOrWarn(path: string, isRoot: boolean, warnings: AgentThreadImportWarning[]): Promise<Dirent[]> {
  try {
    return await readdir(path, { withFileTypes: true });
  } catch (error) {
    // A missing root is normal for an agent that was never used. A missing folder further down was
    // listed a moment ago, so it gets a warning.
    if (!isRoot || !isMissing(error)) {
      const { code = null } = error as NodeJS.ErrnoException;
      warnings.push({
        code: "agent_thread_scan_readdir_failed",
        message: "Could not read an agent transcript directory.",
        details: { path, code, message: errorMessage(error) },
      });
    }
    return [];
  }
}
