import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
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

/** Names the repositories whose history isn't whole. */
export async function readShallowRepoWarnings({
  repos,
}: {
  repos: readonly { displayName: string; relPath: string; repoRoot: string }[];
}): Promise<LocalPrepWarning[]> {
  const boundaries = await Promise.all(repos.map(({ repoRoot }) => readShallowBoundary(repoRoot)));
  const names = repos
    .filter((_repo, index) => boundaries[index])
    .map(({ displayName, relPath }) => (relPath === "." ? displayName : relPath));
  if (names.length === 0) return [];
  const noun = names.length === 1 ? "repository" : "repositories";
  const message = `Shallow ${noun}: ${names.join(", ")}.`;
  return [{ code: "shallow_git_history", severity: "warning", title: "Limited Git history", message }];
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
  const boundary = await readShallowBoundary(repoRoot);
  if (boundary) {
    await mkdir(metadataRoot, { recursive: true, mode: 0o700 });
    await writeFile(path, boundary, { mode: 0o600 });
  }
  return path;
}

async function readShallowBoundary(repoRoot: string): Promise<Buffer | null> {
  const path = join((await locateGitDir(repoRoot)).commonDir, "shallow");
  const boundary = (await isFile(path)) && (await readFile(path));
  return boundary && boundary.length > 0 ? boundary : null;
}
