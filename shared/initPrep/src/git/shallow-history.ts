import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { readGit } from "./inspection-git.ts";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/** What a person should know before the start. */
export interface LocalPrepWarning {
  code: string;
  severity: "warning";
  title: string;
  message: string;
  details?: Readonly<Record<string, unknown>>;
}

interface Repo {
  displayName: string;
  relPath: string;
  repoRoot: string;
  /** Null without a commit on the current branch. */
  rootCommit: string | null;
}

/** Names the repositories whose history doesn't travel, or isn't whole, or whose changes stay here in part. */
export async function readHistoryWarnings({ repos }: { repos: readonly Repo[] }): Promise<LocalPrepWarning[]> {
  const [shallow, leftOut, encrypted] = await Promise.all([
    findNames(repos, ({ repoRoot }) => readShallowBoundary(repoRoot)),
    findNames(repos, ({ repoRoot, rootCommit }) =>
      rootCommit ? null : readGit(repoRoot, ["rev-list", "--all", "--max-count=1"]),
    ),
    findNames(repos, ({ repoRoot }) => encryptsFiles(repoRoot)),
  ]);
  const warnings: LocalPrepWarning[] = [];
  const warn = (code: string, title: string, message: string) =>
    warnings.push({ code, severity: "warning", title, message });
  if (shallow.length > 0) {
    const noun = shallow.length === 1 ? "repository" : "repositories";
    warn("shallow_git_history", "Limited Git history", `Shallow ${noun}: ${shallow.join(", ")}.`);
  }
  if (leftOut.length > 0) {
    const message = `The current branch has no commit yet in ${leftOut.join(", ")}. Commit there first to take all branches along.`;
    warn("unborn_git_branch", "Other branches stay here", message);
  }
  if (encrypted.length > 0) {
    const message = `They travel as they were committed in ${encrypted.join(", ")}. Commit your changes to them first.`;
    warn("encrypted_git_files", "Encrypted files", message);
  }
  return warnings;
}

/** Whether git-crypt or its like is set up there. */
function encryptsFiles(repoRoot: string): boolean {
  const path = join(locateGitDir(repoRoot).commonDir, "config");
  return isFile(path) && /\[filter "[\w-]*crypt/i.test(readFileSync(path, "latin1"));
}

async function findNames(repos: readonly Repo[], test: (repo: Repo) => unknown): Promise<string[]> {
  const answers = await Promise.all(repos.map(test));
  return repos
    .filter((_repo, index) => answers[index])
    .map(({ displayName, relPath }) => (relPath === "." ? displayName : relPath));
}

/** Keeps the boundary of a shallow history. Gives the path for git's `--shallow-file`; no file there means all of it. */
export async function captureShallowBoundary({
  payloadRoot,
  repoRoot,
}: {
  payloadRoot: string;
  repoRoot: string;
}): Promise<string> {
  const metadataRoot = join(payloadRoot, "git-metadata");
  const path = join(metadataRoot, "shallow");
  const boundary = readShallowBoundary(repoRoot);
  if (boundary) {
    await mkdir(metadataRoot, { recursive: true, mode: 0o700 });
    await writeFile(path, boundary, { mode: 0o600 });
  }
  return path;
}

function readShallowBoundary(repoRoot: string): Buffer | null {
  const path = join(locateGitDir(repoRoot).commonDir, "shallow");
  const boundary = isFile(path) && readFileSync(path);
  return boundary && boundary.length > 0 ? boundary : null;
}
