import { join } from "node:path";
import { readText } from "@orvane/forgebay-core/read-value";
import { assertProjectId, isProjectId } from "@orvane/forgebay-core/state-directory";
import { findEntry } from "../git/find-entry.ts";
import { locateGitDir, resolveCheckoutConfig } from "../git/locate-git-dir.ts";
import { type ReadGitSetting, readLocalGitConfigs, writeLocalGitConfig } from "./local-git-config.ts";
import { readProjectMetadata, removeProjectMetadata, writeProjectMetadata } from "./project-metadata-file.ts";

const FILE_NAME = "project.json";
const GIT_CONFIG_KEY = "forgebay.projectId";

/** Names the project to which a folder with several repositories belongs. */
export interface ProjectRootMarker {
  version: 1;
  projectId: string;
  createdAt: string;
}

/** Null if the marker is missing or invalid. */
export async function readProjectRootMarker(projectRoot: string): Promise<ProjectRootMarker | null> {
  const record = await readProjectMetadata(projectRoot, FILE_NAME);
  const [projectId, createdAt] = [readText(record?.projectId), readText(record?.createdAt)];
  return isProjectId(projectId) && createdAt ? { version: 1, projectId, createdAt } : null;
}

export async function writeProjectRootMarker({
  projectId,
  projectRoot,
  createdAt = new Date().toISOString(),
}: {
  projectId: string;
  projectRoot: string;
  createdAt?: string;
}): Promise<void> {
  const marker: ProjectRootMarker = { version: 1, projectId: assertProjectId(projectId), createdAt };
  await writeProjectMetadata(projectRoot, FILE_NAME, marker);
}

export function removeProjectRootMarker(projectRoot: string): Promise<void> {
  return removeProjectMetadata(projectRoot, FILE_NAME);
}

/** The id of a project whose root is a repository: it lies in that repository's own settings. */
export function readGitRootProjectId(readConfig: ReadGitSetting): string | null {
  const projectId = readConfig(GIT_CONFIG_KEY);
  return isProjectId(projectId) ? projectId : null;
}

/**
 * Whether a folder carries the id of a project, in its marker or its Git settings. True also if the folder can't be
 * read: no other folder may take over its project meanwhile.
 */
export async function carriesProjectId(folder: string, projectId: string): Promise<boolean> {
  try {
    if ((await readProjectRootMarker(folder))?.projectId === projectId) return true;
    if (!findEntry(join(folder, ".git"))) return false;
    const place = locateGitDir(folder);
    const settings = await readLocalGitConfigs([join(place.commonDir, "config"), resolveCheckoutConfig(place)]);
    return settings.some((readSetting) => readGitRootProjectId(readSetting) === projectId);
  } catch {
    return true;
  }
}

export async function writeGitRootProjectId(projectRoot: string, projectId: string): Promise<void> {
  await writeLocalGitConfig(projectRoot, GIT_CONFIG_KEY, assertProjectId(projectId));
}
