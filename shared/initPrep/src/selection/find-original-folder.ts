import type { DesktopInitProject } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import { isSameFolder } from "../project/is-same-folder.ts";
import { carriesProjectId } from "../project/project-root-marker.ts";
import { readLocalPrepStateRecord } from "./local-prep-summary.ts";

/**
 * A copied folder carries the project id of its original. Returns that original, or null if `folder` is the one that
 * was set up, even if it has been renamed or moved since.
 */
export async function findOriginalFolder(project: DesktopInitProject, folder: string): Promise<string | null> {
  const { parsed } = await readLocalPrepStateRecord(project);
  const original = readText(readRecord(parsed?.repo).repoRoot);
  if (!original || (await isSameFolder(original, folder))) return null;
  return (await carriesProjectId(original, project.projectId)) ? original : null;
}
