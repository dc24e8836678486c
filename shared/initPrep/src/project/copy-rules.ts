/** Paths with any of these parts are never copied. */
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

export async function shouldCopyDesktopInitPath(_input: {
  candidatePath: string;
  sourceRoot: string;
}): Promise<boolean> {
  throw new Error("Not built yet.");
}

/** With "/" between its parts and none at its start. */
export function normalizeRepoRelativePath(path: string): string {
  return path.replaceAll("\\", "/").replace(/^\/+/, "");
}

/** Whether a path, once normalised, stays in its folder. */
export function isSafeRelativePath(_path: string): boolean {
  throw new Error("Not built yet.");
}
