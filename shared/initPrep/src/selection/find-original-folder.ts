import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { isSameFolder } from "../project/is-same-folder.ts";
import { carriesProjectId } from "../project/project-root-marker.ts";
import { readLocalPrepStateRecord } from "./local-prep-summary.ts";

/**
 * Copies of a folder carry the id of its project, too. Gives the folder that has the project's setup, unless it is this one or
 * has become this one: a folder that was renamed or moved goes on with its setup.
 */
export async function findOriginalFolder(project: DesktopInitProject, folder: string): Promise<string | null> {
  const { parsed } = await readLocalPrepStateRecord(project);
  const original = readText(readRecord(parsed?.repo).repoRoot);
  if (!original || (await isSameFolder(original, folder))) return null;
  return (await carriesProjectId(original, project.projectId)) ? original : null;
}
