import { readText } from "@orvane/forgebay-core/read-value";
import { assertProjectId, isProjectId } from "@orvane/forgebay-core/state-directory";
import { type ReadGitSetting, writeLocalGitConfig } from "./local-git-config.ts";
import { readProjectMetadata, removeProjectMetadata, writeProjectMetadata } from "./project-metadata-file.ts";

const FILE_NAME = "project.json";
const GIT_CONFIG_KEY = "forgebay.projectId";

/** Says which project a folder with several repositories is. */
export interface ProjectRootMarker {
  version: 1;
  projectId: string;
  createdAt: string;
}

/** Null when it is missing or of no use. */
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

export async function writeGitRootProjectId(projectRoot: string, projectId: string): Promise<void> {
  await writeLocalGitConfig(projectRoot, GIT_CONFIG_KEY, assertProjectId(projectId));
}
