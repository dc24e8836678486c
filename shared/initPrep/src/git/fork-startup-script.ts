/** Trims a branch name. Returns null if the name isn't safe to stand unquoted in a script. */
export function normalizeForkStartupBranchName(branch: string | null | undefined): string | null {
  const name = branch?.trim() ?? "";
  const isSafe = /^[a-z0-9][\w./-]*$/i.test(name) && !/\.\.|\/\/|[./]$|\.lock$/.test(name);
  return isSafe ? name : null;
}

/** Builds a script that brings a checkout to the remote state of the branch. */
export function buildRecommendedForkStartupScript(branch: string): string {
  const name = normalizeForkStartupBranchName(branch);
  if (!name) throw new Error("Forgebay startup branch is invalid.");
  return [
    "# Get latest from remote",
    "git fetch origin",
    "",
    `# Force local ${name} to match origin/${name}`,
    `git checkout -f -B ${name} origin/${name}`,
    "",
    "# Delete untracked files and folders",
    "git clean -fd",
  ].join("\n");
}
