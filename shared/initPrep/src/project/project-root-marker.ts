/** Says which project a folder with several repositories is. */
export interface ProjectRootMarker {
  version: 1;
  projectId: string;
  createdAt: string;
}

export function resolveProjectRootMarkerPath(_projectRoot: string): string {
  throw new Error("Not built yet.");
}

/** Null when it is missing or of no use. */
export async function readProjectRootMarker(_projectRoot: string): Promise<ProjectRootMarker | null> {
  throw new Error("Not built yet.");
}

export async function writeProjectRootMarker(_marker: {
  projectId: string;
  projectRoot: string;
  createdAt?: string;
}): Promise<void> {
  throw new Error("Not built yet.");
}

export async function removeProjectRootMarker(_projectRoot: string): Promise<void> {
  throw new Error("Not built yet.");
}

/** The id of a project whose root is a repository; it lies in that repository's configuration. */
export async function readGitRootProjectId(_projectRoot: string): Promise<string | null> {
  throw new Error("Not built yet.");
}

export async function writeGitRootProjectId(_projectRoot: string, _projectId: string): Promise<void> {
  throw new Error("Not built yet.");
}
