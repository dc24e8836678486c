import { streamNullSeparatedCommand } from "../git/stream-null-separated-command.ts";
import type { IndexPlace } from "./update-index.ts";

/** What a patch does to a file, as `git diff --raw` tells it. */
export interface PatchedFile {
  /** Mode and object id before the patch. Zeros if there is no file. */
  mode: string;
  object: string;
  newMode: string;
  /** One letter: "A" for an added file, "D" for a deleted one. */
  status: string;
}

/** Keyed by the files' paths from the repository's root. */
export type PatchedFiles = ReadonlyMap<string, PatchedFile>;

/** Lists the files that `git diff` with these options has in its patch. They may be too many for git's arguments. */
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
      // Entries alternate: first the description of a file, then its path.
      if (file) files.set(entry, file);
      const [mode = "", newMode = "", object = "", , status = ""] = entry.slice(1).split(" ");
      file = file ? null : { mode, object, newMode, status };
    },
  });
  return files;
}
