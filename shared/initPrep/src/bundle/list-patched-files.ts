import { streamNullSeparatedCommand } from "../git/stream-null-separated-command.ts";
import type { IndexPlace } from "./update-index.ts";

/** What a patch does to a file, as `git diff --raw` tells it. */
export interface PatchedFile {
  /** Kind and id of what it is before the patch. Zeros where it is nothing. */
  mode: string;
  object: string;
  newMode: string;
  /** One letter: "A" for an added file, "D" for a deleted one. */
  status: string;
}

/** By their paths from the repository's root. */
export type PatchedFiles = ReadonlyMap<string, PatchedFile>;

/** Lists the files that `git diff` with these options has in its patch. There may be more than fit into its arguments. */
export async function listPatchedFiles(
  { env, repoRoot, safeArgs }: IndexPlace,
  options: readonly string[],
): Promise<PatchedFiles> {
  const files = new Map<string, PatchedFile>();
  let file: PatchedFile | null = null;
  const raw = ["diff", "--raw", "--no-abbrev", "-z", "--no-renames", "--ignore-submodules=dirty", ...options];
  await streamNullSeparatedCommand("git", [...safeArgs, ...raw], {
    cwd: repoRoot,
    env,
    onEntry(entry) {
      // Each path comes after what is said of it.
      if (file) files.set(entry, file);
      const [mode = "", newMode = "", object = "", , status = ""] = entry.slice(1).split(" ");
      file = file ? null : { mode, object, newMode, status };
    },
  });
  return files;
}
