import { join } from "node:path";
import {
  type DesktopInitProject,
  resolveDesktopInitProjectStateDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { readStoredRecord } from "@orvane/forgebay-core/read-json-record";
import type { ProjectLayoutClaims } from "../project/project-layout-claims.ts";
import { replaceFolder } from "./replace-folder.ts";

export const LAYOUT_CLAIMS_FILE_NAME = "project-layout-claims.json";

/**
 * What each claim was about to write into the project's folder, so that it can be taken back. The project's state isn't
 * enough: it has only the first operation's claims, and none if the client ended before the state was written.
 */
export async function readLayoutClaims(project: DesktopInitProject): Promise<unknown[]> {
  const journal = await readStoredRecord(resolveJournalPath(project));
  return Array.isArray(journal?.claims) ? journal.claims : [];
}

export async function addLayoutClaims(project: DesktopInitProject, claims: ProjectLayoutClaims): Promise<void> {
  const earlier = await readLayoutClaims(project);
  await writeJsonFile(resolveJournalPath(project), { version: 1, claims: [...earlier, claims] });
}

/** Updates the paths in the claims after the project's folder has moved. */
export async function moveLayoutClaims(project: DesktopInitProject, from: string, to: string): Promise<void> {
  const claims = await readLayoutClaims(project);
  if (claims.length > 0) {
    await writeJsonFile(resolveJournalPath(project), { version: 1, claims: replaceFolder(claims, from, to) });
  }
}

function resolveJournalPath(project: DesktopInitProject): string {
  return join(resolveDesktopInitProjectStateDir(project), LAYOUT_CLAIMS_FILE_NAME);
}
