import type { InnerBundleProjectRepo } from "../bundle/create-project-repo-payloads.ts";
import type { LocalPrepWarning } from "../local-work/left-here.ts";

/** Warns if a machine gets Git LFS files only from the bundle, and can't download those of other commits. */
export function buildLocalPrepWarnings({
  lfsWorktree: { copiedPathCount, detectedPathCount },
  managedGithubAccess,
  projectRepos,
}: {
  lfsWorktree: { copiedPathCount: number; detectedPathCount: number };
  managedGithubAccess: { repositories: readonly { relativePath: string }[] } | null;
  projectRepos: readonly Pick<InnerBundleProjectRepo, "lfsWorktreeManifestPath" | "relPath" | "repoSshSetup">[];
}): LocalPrepWarning[] {
  const managed = managedGithubAccess?.repositories.map(({ relativePath }) => relativePath) ?? [];
  const lacksAccess = projectRepos.some(
    ({ lfsWorktreeManifestPath, relPath, repoSshSetup }) =>
      lfsWorktreeManifestPath && repoSshSetup.status !== "enabled" && !managed.includes(relPath),
  );
  if (detectedPathCount === 0 || !lacksAccess) return [];
  return [
    {
      code: "git_lfs_without_repo_ssh",
      severity: "warning",
      title: "Git LFS files will use local bytes",
      message:
        "This repo uses Git LFS. The encrypted upload includes any current local large-file bytes, but the Template box may not be able to download new or missing large files later without Git access.",
      details: { detectedPathCount, copiedPathCount },
    },
  ];
}
