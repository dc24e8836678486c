import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { ignoreExit, runGit } from "./run-command.ts";

export interface Submodule {
  /** Relative to the repository's root. */
  path: string;
  folder: string;
}

/** The submodules that are checked out, including those behind a symlink, which may lead to any repository. */
export async function listSubmodules(repoRoot: string): Promise<Submodule[]> {
  const { submodules: paths } = await readIndexFacts(repoRoot);
  if (paths.length === 0) return [];
  // Asks git where the files are: a repository's settings may say that they lie elsewhere.
  const topLevel = await runGit(repoRoot, ["rev-parse", "--show-toplevel"]);
  const submodules = paths.map((path) => ({ path, folder: join(topLevel, path) }));
  const entries = await Promise.all(submodules.map(({ folder }) => lstat(join(folder, ".git")).catch(() => null)));
  return submodules.filter((_submodule, index) => entries[index]);
}

/** The submodules' names, by path. A submodule without a name is just a nested repository that somebody has added. */
export async function readSubmoduleNames(repoRoot: string): Promise<Map<string, string>> {
  if (!isFile(join(repoRoot, ".gitmodules"))) return new Map();
  const query = ["config", "--file", ".gitmodules", "-z", "--get-regexp", "^submodule\\..*\\.path$"];
  const settings = (await runGit(repoRoot, query).catch(ignoreExit(1)))?.split("\0") ?? [];
  return new Map(
    settings.filter(Boolean).map((setting) => {
      const [key = "", path = ""] = setting.split("\n");
      return [path, key.slice("submodule.".length, -".path".length)];
    }),
  );
}
