import { copyFile, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder, writeJsonFile } from "@orvane/forgebay-core/private-file";
import { holdsSignIns } from "../project/personal-places.ts";
import { directorySize } from "./directory-size.ts";

/** Paths below the home folder, each with the file's name in the bundle. */
export const GLOBAL_GIT_FILES = [
  [".gitconfig", "gitconfig"],
  [".gitignore_global", "gitignore_global"],
  [".config/git/config", "config-git-config"],
  [".config/git/ignore", "config-git-ignore"],
  [".config/git/attributes", "config-git-attributes"],
] as const;

const MAX_FILE_BYTES = 1024 ** 2;

/** Lists the copies of the person's own Git files. They lie beside this manifest in the bundle. */
export interface GlobalGitManifest {
  version: 1;
  files: {
    /** The file's path on this computer. */
    source: string;
    bundledPath: string;
    sizeBytes: number;
  }[];
}

/** Stages the person's global Git settings, and returns their total size. */
export async function copyGlobalGitConfig({
  homeDir,
  stagingRoot,
}: {
  homeDir: string;
  stagingRoot: string;
}): Promise<number> {
  const folder = await ensurePrivateFolder(join(stagingRoot, "global-git"));
  const files = await listGlobalGitFiles(homeDir);
  for (const { bundledPath, source } of files) await copyFile(source, join(folder, bundledPath));
  await writeJsonFile(join(folder, "manifest.json"), { version: 1, files } satisfies GlobalGitManifest);
  return directorySize(folder);
}

/** Lists the person's own Git files that travel. */
export async function listGlobalGitFiles(homeDir: string): Promise<GlobalGitManifest["files"]> {
  const files = await Promise.all(
    GLOBAL_GIT_FILES.map(async ([path, bundledPath]) => {
      const source = join(homeDir, path);
      const info = await stat(source).catch(() => null);
      if (!info?.isFile() || info.size > MAX_FILE_BYTES) return [];
      // Skips links to sign-ins: in cloned dotfiles, somebody else may have put a link to one of the person's keys.
      if (await holdsSignIns(await realpath(source), homeDir)) return [];
      return [{ source, bundledPath, sizeBytes: info.size }];
    }),
  );
  return files.flat();
}
