import { readFileSync } from "node:fs";
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { locateGitDir } from "./locate-git-dir.ts";

/** Stores where a shallow history ends. Returns the path for `--shallow-file`; no file is there for a whole history. */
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

/** Git's list of the commits at which a shallow history ends. Null for a whole history. */
export function readShallowBoundary(repoRoot: string): Buffer | null {
  const path = join(locateGitDir(repoRoot).commonDir, "shallow");
  const boundary = isFile(path) && readFileSync(path);
  return boundary && boundary.length > 0 ? boundary : null;
}
