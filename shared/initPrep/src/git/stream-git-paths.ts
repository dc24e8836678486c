import { normalizeDesktopInitUntrackedDisplayPath } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { withInspectionGit } from "./inspection-git.ts";
import { createPathPreviewAccumulator, type PathPreviewAccumulator } from "./path-preview.ts";
import { type OnEntry, streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

/** Calls `onPath` for each path that a git listing prints, without ever holding the whole listing. */
export async function streamGitNullSeparatedPaths(
  repoRoot: string,
  args: readonly string[],
  { onPath }: { onPath: OnEntry },
): Promise<void> {
  const end = args.includes("--") ? args.indexOf("--") : args.length;
  const listing = [...args.slice(0, end), "-z", ...args.slice(end)];
  await withInspectionGit(repoRoot, listing, (safeArgs, env) =>
    streamNullSeparatedCommand("git", safeArgs, { cwd: repoRoot, env, onEntry: onPath }),
  );
}

/** Counts the paths of a git listing that pass the filter. */
export async function summarizeGitNullSeparatedPaths(
  repoRoot: string,
  args: readonly string[],
  {
    filterPath = () => true,
    previewLimit,
  }: { filterPath?: (path: string) => Promise<boolean> | boolean; previewLimit?: number } = {},
): Promise<PathPreviewAccumulator> {
  const paths = createPathPreviewAccumulator({ previewLimit });
  const addIf = (path: string, isAccepted: boolean) => void (isAccepted && paths.add(path));
  await streamGitNullSeparatedPaths(repoRoot, args, {
    onPath(path) {
      const accepted = filterPath(path);
      return typeof accepted === "boolean" ? addIf(path, accepted) : accepted.then((late) => addIf(path, late));
    },
  });
  return paths;
}

/** Arguments that leave out folders of these names at any depth. */
export function buildUntrackedExcludeArgs(names: readonly string[]): string[] {
  return names.flatMap((name) => ["-x", `${name}/`]);
}

/** Arguments that leave out these folders, named by their paths from the repository's root. */
export function buildUntrackedExactDirectoryExcludeArgs(paths: readonly string[]): string[] {
  return paths.flatMap((path) => ["-x", `/${normalizeDesktopInitUntrackedDisplayPath(path)}/`]);
}
