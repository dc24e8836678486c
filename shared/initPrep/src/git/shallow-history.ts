/** What a person should know before the start. */
export interface LocalPrepWarning {
  code: "shallow_git_history";
  severity: "warning";
  title: string;
  message: string;
}

/** Names the repositories whose history isn't whole. */
export async function readShallowRepoWarnings(_layout: {
  repos: readonly { displayName: string; relPath: string; repoRoot: string }[];
}): Promise<LocalPrepWarning[]> {
  throw new Error("Not built yet.");
}

/** Writes the boundary of a shallow history, if there is one. Gives the path that git's `--shallow-file` takes. */
export async function captureShallowBoundary(_input: { payloadRoot: string; repoRoot: string }): Promise<string> {
  throw new Error("Not built yet.");
}
