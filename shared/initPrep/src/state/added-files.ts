import { createHash } from "node:crypto";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readFileIfPresent, writePrivateFile } from "@orvane/forgebay-core/private-file";

/**
 * Writes the list of added files to a file beside the project's state: it may be very long, and the state is saved with
 * each message of a scan. Returns what the state has to hold in its place.
 */
export async function keepAddedFiles(project: DesktopInitProject, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  const content = JSON.stringify(paths);
  await writePrivateFile(resolveListPath(project), content);
  return [hash(content)];
}

/**
 * Reads the list that belongs to a state. If it is missing or belongs to another state, as after a crash before the
 * state was saved, no file counts as added, and unticked files stay here. Throws if the list exists but can't be read.
 */
export async function readAddedFiles(
  project: DesktopInitProject,
  kept: readonly string[] = [],
): Promise<readonly string[]> {
  const content = await readFileIfPresent(resolveListPath(project));
  // The state of an earlier client has the paths themselves in place of the hash. A hash without its list is returned
  // as well, which does no harm: no file in an unticked folder has such a path.
  if (!content || hash(content) !== kept[0]) return kept;
  return JSON.parse(String(content));
}

function hash(content: Buffer | string): string {
  return createHash("sha256").update(content).digest("hex");
}

function resolveListPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), "added-files.json");
}
