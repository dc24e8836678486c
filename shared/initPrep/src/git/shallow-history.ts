import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";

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

/** Null where the history is whole. */
export function readShallowBoundary(repoRoot: string): Buffer | null {
  const path = join(locateGitDir(repoRoot).commonDir, "shallow");
  const boundary = isFile(path) && readFileSync(path);
  return boundary && boundary.length > 0 ? boundary : null;
}
