import { spawn } from "node:child_process";
import { StringDecoder } from "node:string_decoder";
import { buildInspectionCommand } from "./inspection-git.ts";
import { createPathPreviewAccumulator, type PathPreviewAccumulator } from "./path-preview.ts";
import { MAX_ERROR_TEXT_LENGTH, SAFE_GIT_CONFIG_OVERRIDES, stopChild } from "./run-command.ts";

/** A returned promise is awaited before the next path comes. */
export type OnPath = (path: string) => Promise<void> | void;

/** Gives the paths that a git listing prints, one after another, without ever holding the listing whole. */
export async function streamGitNullSeparatedPaths(
  repoRoot: string,
  args: readonly string[],
  { onPath }: { onPath: OnPath },
): Promise<void> {
  const end = args.indexOf("--");
  const listing = end < 0 ? [...args, "-z"] : [...args.slice(0, end), "-z", ...args.slice(end)];
  const command = await buildInspectionCommand(repoRoot, listing);
  await streamNullSeparatedCommand("git", [...SAFE_GIT_CONFIG_OVERRIDES, ...command.args], {
    cwd: repoRoot,
    env: command.env,
    onEntry: onPath,
  });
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
  await streamGitNullSeparatedPaths(repoRoot, args, {
    onPath(path) {
      const accepted = filterPath(path);
      if (accepted === true) paths.add(path);
      else if (accepted) return accepted.then((late) => void (late && paths.add(path)));
    },
  });
  return paths;
}

/** Gives a program's NUL-separated output entry by entry; empty ones are left out. A slow `onEntry` slows the program. */
export async function streamNullSeparatedCommand(
  command: string,
  args: readonly string[],
  options: { cwd: string; env?: NodeJS.ProcessEnv; input?: string | Uint8Array | null; onEntry: OnPath },
): Promise<void> {
  const { cwd, env, input = null, onEntry } = options;
  const child = spawn(command, args, { cwd, env, windowsHide: true });
  const closed = Promise.withResolvers<number | null>();
  child.on("error", closed.reject).on("close", closed.resolve);
  closed.promise.catch(() => {});
  let errors = "";
  child.stderr.setEncoding("utf8").on("data", (text: string) => {
    errors = (errors + text).slice(-MAX_ERROR_TEXT_LENGTH);
  });
  // The program may end without reading everything; its exit code tells whether that was right.
  child.stdin.on("error", () => {}).end(input ?? undefined);

  try {
    const decoder = new StringDecoder("utf8");
    let pending = "";
    for await (const chunk of child.stdout) {
      const entries = decoder.write(chunk).split("\0");
      entries[0] = pending + entries[0];
      pending = entries.pop() ?? "";
      for (const entry of entries) {
        // Awaiting what is no promise would take half of the time of a long listing.
        const handled = entry && onEntry(entry);
        if (handled) await handled;
      }
    }
    pending += decoder.end();
    if (pending) await onEntry(pending);
    const code = await closed.promise;
    if (code !== 0) throw new Error(errors.trim() || `${command} exited ${code}`);
  } finally {
    stopChild(child);
  }
}

/** Leaves out folders of these names at any depth. */
export function buildUntrackedExcludeArgs(names: readonly string[]): string[] {
  return names.flatMap((name) => ["-x", `${name}/`]);
}

/** Leaves out these folders, given by their paths from the repository's root. */
export function buildUntrackedExactDirectoryExcludeArgs(paths: readonly string[]): string[] {
  return paths.flatMap((path) => ["-x", `/${path.split("/").filter(Boolean).join("/")}/`]);
}
