import type { Stats } from "node:fs";
import { lstat, readdir, realpath, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, sep } from "node:path";
import { throwIfStopped } from "@orvane/forgebay-core/stop-signal";
import { holdsSignIns } from "../../project/personal-places.ts";
import type { AgentConfigFileWarning } from "../agent-config-item.ts";
import { isMissing } from "./read-file-if-exists.ts";

export interface AgentConfigFileEntry {
  /** Where to read the entry, with symlinks resolved. */
  sourcePath: string;
  /** Relative to the root, with symlinks' own names and not their targets'; empty for the root. */
  relativePath: string;
  stat: Stats;
}

interface WaitingEntry {
  path: string;
  relativePath: string;
  target: Target;
  /** Real paths of the folders that enclose the entry. */
  ancestors: ReadonlySet<string>;
}

/**
 * Walks a file, or a folder with all that lies in it, each folder before its contents. Follows symlinks, also where
 * several lead to the same place. Skips broken links, links back to an enclosing folder, and links to the person's own
 * keys or passwords, which the author of a skill may have put there.
 */
export async function* walkAgentConfigFiles({
  sourcePath: root,
  enclosingFolder,
  onWarning,
  onExternalLink,
}: {
  sourcePath: string;
  /** The real path of a folder that counts as enclosing the root, so that links to it are skipped. */
  enclosingFolder?: string;
  /** An entry was skipped. */
  onWarning(warning: AgentConfigFileWarning): void;
  /** An entry is a link out of the root, and is included all the same. */
  onExternalLink?(warning: AgentConfigFileWarning): void;
}): AsyncGenerator<AgentConfigFileEntry> {
  const waiting: WaitingEntry[] = [
    {
      path: root,
      relativePath: "",
      target: await resolveEntry(root),
      ancestors: new Set(enclosingFolder ? [enclosingFolder] : []),
    },
  ];
  for (let entry = waiting.pop(); entry; entry = waiting.pop()) {
    // Can be stopped at each entry, since a link may lead to any number of files.
    throwIfStopped();
    const { path, relativePath, target, ancestors } = entry;
    if ("code" in target) {
      const message = `Skipped symbolic link with a missing or circular target: ${path}`;
      onWarning({ relativePath, code: target.code, message });
      continue;
    }
    const { isLink, sourcePath, info } = target;
    // Links into an enclosing folder need no check: that folder was accepted with all that lies in it.
    const isElsewhere = isLink && [...ancestors].every((folder) => leadsOut(folder, sourcePath));
    if (isElsewhere && (await holdsSignIns(sourcePath))) {
      const message = `Skipped symbolic link to your own keys or passwords: ${path} → ${sourcePath}`;
      onWarning({ relativePath, code: "external_symlink", message });
      continue;
    }
    if (isLink && !ancestors.has(sourcePath) && leadsOut(root, sourcePath)) {
      const message = `Symbolic link points outside the selected config directory; its contents will be copied: ${path} → ${sourcePath}`;
      onExternalLink?.({ relativePath, code: "external_symlink", message });
    }
    if (!info.isDirectory()) {
      yield { sourcePath, relativePath, stat: info };
      continue;
    }
    // Only the path of the root may still contain symlinks.
    const folder = relativePath ? sourcePath : await realpath(sourcePath);
    if (ancestors.has(folder)) {
      onWarning({ relativePath, code: "symlink_cycle", message: `Skipped circular directory link: ${path}` });
      continue;
    }
    const around = new Set([...ancestors, folder]);
    const names = (await readdir(folder)).filter((name) => name !== ".trash" || relativePath);
    // In parallel: one by one, the files of a skill's dependencies take many times as long.
    const targets = await Promise.all(names.map((name) => resolveEntry(join(folder, name)).catch(ignoreMissing)));
    for (const [index, name] of names.entries()) {
      const target = targets[index];
      if (!target) continue;
      waiting.push({ path: join(folder, name), relativePath: join(relativePath, name), target, ancestors: around });
    }
    yield { sourcePath: folder, relativePath, stat: info };
  }
}

type Target = { isLink: boolean; sourcePath: string; info: Stats } | Pick<AgentConfigFileWarning, "code">;

async function resolveEntry(path: string): Promise<Target> {
  const info = await lstat(path);
  if (!info.isSymbolicLink()) return { isLink: false, sourcePath: path, info };
  try {
    const sourcePath = await realpath(path);
    return { isLink: true, sourcePath, info: await stat(sourcePath) };
  } catch (error) {
    if (isMissing(error)) return { code: "symlink_target_missing" };
    if ((error as NodeJS.ErrnoException).code === "ELOOP") return { code: "symlink_cycle" };
    throw error;
  }
}

/** A tool may have deleted the entry since its folder was listed. */
function ignoreMissing(error: unknown): null {
  if (isMissing(error)) return null;
  throw error;
}

function leadsOut(root: string, target: string): boolean {
  const path = relative(resolve(root), target);
  return path === ".." || path.startsWith(`..${sep}`) || isAbsolute(path);
}
