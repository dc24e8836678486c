import { copyFile, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder, writeJsonFile } from "@orvane/forgebay-core/private-file";
import { holdsSignIns } from "../project/personal-places.ts";
import { directorySize } from "./directory-size.ts";

/** Below the home folder, each with its name in the bundle. */
export const GLOBAL_GIT_FILES = [
  [".gitconfig", "gitconfig"],
  [".gitignore_global", "gitignore_global"],
  [".config/git/config", "config-git-config"],
  [".config/git/ignore", "config-git-ignore"],
  [".config/git/attributes", "config-git-attributes"],
] as const;

const MAX_FILE_BYTES = 1024 ** 2;

/** Says which of the person's own Git files lie beside it. */
export interface GlobalGitManifest {
  version: 1;
  files: {
    /** Where it lay on this computer. */
    source: string;
    bundledPath: string;
    sizeBytes: number;
  }[];
}

/** Stages the person's own Git settings, and gives the size of all. */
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

/** Those that travel. */
export async function listGlobalGitFiles(homeDir: string): Promise<GlobalGitManifest["files"]> {
  const files = await Promise.all(
    GLOBAL_GIT_FILES.map(async ([path, bundledPath]) => {
      const source = join(homeDir, path);
      const info = await stat(source).catch(() => null);
      if (!info?.isFile() || info.size > MAX_FILE_BYTES) return [];
      // Whoever wrote cloned dotfiles may have linked a key there.
      if (await holdsSignIns(await realpath(source), homeDir)) return [];
      return [{ source, bundledPath, sizeBytes: info.size }];
    }),
  );
  return files.flat();
}
