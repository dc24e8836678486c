import { isAbsolute, relative } from "node:path";
import { isAppleDoubleSidecarFile } from "../git/is-apple-double-sidecar-file.ts";

/** Files and folders with these names are left out when the folder around them is copied. */
export const IGNORED_DESKTOP_INIT_PATH_PARTS = [
  ".forgebay",
  ".git",
  ".next",
  ".turbo",
  ".venv",
  "build",
  "dist",
  "node_modules",
  "out",
  "target",
] as const;

export async function shouldCopyDesktopInitPath({
  candidatePath,
  sourceRoot,
}: {
  candidatePath: string;
  sourceRoot: string;
}): Promise<boolean> {
  const parts = normalizeRepoRelativePath(relative(sourceRoot, candidatePath)).split("/");
  if (IGNORED_DESKTOP_INIT_PATH_PARTS.some((part) => parts.includes(part))) return false;
  return !(await isAppleDoubleSidecarFile(candidatePath));
}

/** Returns the path with "/" between its parts and none at its start, in git's spelling. */
export function normalizeRepoRelativePath(path: string): string {
  return toGitSpelling(path.replaceAll("\\", "/").replace(/^\/+/, ""));
}

/** On macOS, "ü" is two characters if the Finder has written it, and one where git lists it. Either finds the file. */
export function toGitSpelling(path: string): string {
  return process.platform === "darwin" ? path.normalize("NFC") : path;
}

/** Whether the path, once normalised, names something and never leads out of the folder that it is taken from. */
export function isSafeRelativePath(path: string): boolean {
  const normalized = normalizeRepoRelativePath(path);
  if (!normalized || isAbsolute(normalized)) return false;
  let depth = 0;
  for (const part of normalized.split("/")) {
    if (part === "..") depth -= 1;
    else if (part && part !== ".") depth += 1;
    if (depth < 0) return false;
  }
  return true;
}
