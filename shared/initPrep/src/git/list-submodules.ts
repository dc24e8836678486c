import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { askOncePerIndex } from "./ask-once-per-index.ts";
import { assertInRepository } from "./assert-in-repository.ts";
import { isFile } from "./is-file.ts";
import { ignoreExit, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";
import { streamNullSeparatedCommand } from "./stream-null-separated-command.ts";

export interface Submodule {
  /** From the repository's root. */
  path: string;
  folder: string;
}

/** The submodules that are checked out. Behind a link, they may be any repository. */
export async function listSubmodules(repoRoot: string): Promise<Submodule[]> {
  const paths = await askOncePerIndex(repoRoot, "submodules", () => listPaths(repoRoot));
  if (paths.length === 0) return [];
  // A repository's settings may say that its files lie elsewhere.
  const topLevel = await runGit(repoRoot, ["rev-parse", "--show-toplevel"]);
  const submodules = paths.map((path) => ({ path, folder: join(topLevel, path) }));
  const entries = await Promise.all(submodules.map(({ folder }) => lstat(join(folder, ".git")).catch(() => null)));
  return submodules.filter((_submodule, index) => entries[index]);
}

async function listPaths(repoRoot: string): Promise<string[]> {
  const paths: string[] = [];
  // The files may begin above this folder.
  await streamNullSeparatedCommand("git", ["ls-files", "--full-name", "--stage", "-z", "--", ":/"], {
    cwd: repoRoot,
    env: { ...gitEnvironment(), ...INSPECTION_ENVIRONMENT },
    onEntry(entry) {
      if (!isSubmodule(entry)) return;
      const path = entry.slice(entry.indexOf("\t") + 1);
      assertInRepository(path);
      if (path.includes("\ufffd")) throw new Error(`The submodule "${path}" has a name that isn't Unicode. Rename it.`);
      paths.push(path);
    },
  });
  return paths;
}

/** Takes a line of `git ls-files --stage`. As git does, it overlooks what a hostile index adds to the kind of an entry. */
function isSubmodule(line: string): boolean {
  const mode = Number.parseInt(line, 8);
  return (mode & 0o170000) === 0o160000;
}

/** By their paths. Submodules that the repository has no name for are just folders with a repository, which somebody added. */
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
