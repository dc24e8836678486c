import { createHash } from "node:crypto";
import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readFileIfPresent, writePrivateFile } from "@orvane/forgebay-core/private-file";

/**
 * Keeps a list of added files beside the project's state, which is written at each news of a scan: there may be very many.
 * Gives what the state has to hold in its place.
 */
export async function keepAddedFiles(project: DesktopInitProject, paths: readonly string[]): Promise<string[]> {
  if (paths.length === 0) return [];
  const content = JSON.stringify(paths);
  await writePrivateFile(resolveListPath(project), content);
  return [hash(content)];
}

/**
 * Gives the list that belongs to a state. Without it, as after a crash between the two, no file counts as added: what is
 * unticked then stays here. Fails when the list can't be read at the moment.
 */
export async function readAddedFiles(
  project: DesktopInitProject,
  kept: readonly string[] = [],
): Promise<readonly string[]> {
  const content = await readFileIfPresent(resolveListPath(project));
  // Earlier clients kept the paths themselves. No hash is the path of a file in an unticked folder.
  if (!content || hash(content) !== kept[0]) return kept;
  return JSON.parse(String(content));
}

function hash(content: Buffer | string): string {
  return createHash("sha256").update(content).digest("hex");
}

function resolveListPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), "added-files.json");
}
