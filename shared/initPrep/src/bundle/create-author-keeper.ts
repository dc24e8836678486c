import { lstatSync } from "node:fs";
import { realpath } from "node:fs/promises";
import { join, resolve } from "node:path";
import { locateGitDir } from "../git/locate-git-dir.ts";
import { maySettingsHold } from "../git/may-settings-hold.ts";
import { ignoreExit, runGit } from "../git/run-command.ts";
import { gitEnvironment } from "../git/start-command.ts";
import { listGlobalGitFiles } from "./copy-global-git-config.ts";

const AUTHOR = "^user\\.(name|email)$";
const AUTHOR_OR_INCLUDE = "^(user\\.(name|email)|include(if\\..*)?\\.path)$";
const NOT_FOUND = 1;

/** Writes the author name and email address that the person uses in a repository into its copied settings. */
export type KeepAuthor = (repo: { metadataRoot: string; repoRoot: string }) => Promise<void>;

/**
 * Needed because many people keep their name and address for work in an included settings file, which doesn't travel:
 * commits on the machine would have the private name and address, or fail.
 */
export async function createAuthorKeeper(homeDir: string): Promise<KeepAuthor> {
  const travelling = (await listGlobalGitFiles(homeDir)).map(({ source }) => source);
  const env = { ...gitEnvironment(), HOME: homeDir };
  const read = async (folder: string, pattern: string) => {
    const query = ["config", "--show-origin", "-z", "--get-regexp", pattern];
    return parseSettings((await runGit(folder, query, { env }).catch(ignoreExit(NOT_FOUND))) ?? "");
  };
  const general = await read("/", AUTHOR_OR_INCLUDE);
  const isSimple = general.every(({ key, file }) => key.startsWith("user.") && travelling.includes(file));

  return async function keepAuthor({ metadataRoot, repoRoot }) {
    // Avoids starting git: most people use one name and address everywhere.
    if (isSimple && !maySettingsHold(repoRoot, /\[include/i)) return;
    const copy = join(metadataRoot, "config");
    // If the copy is a link, it leads to the person's own file, which mustn't change.
    if (!lstatSync(copy, { throwIfNoEntry: false })?.isFile()) return;
    const { commonDir, gitDir } = locateGitDir(repoRoot);
    const known = [...travelling, join(commonDir, "config"), join(gitDir, "config.worktree")];
    const author = new Map((await read(repoRoot, AUTHOR)).map((setting) => [setting.key, setting]));
    for (const { file, key, value } of author.values()) {
      const path = resolve(repoRoot, file);
      if (known.includes(path) || known.includes(await realpath(path))) continue;
      await runGit(repoRoot, ["config", "--file", copy, "--replace-all", key, value]);
    }
  };
}

/** Reads the output of `git config --show-origin -z`. Leaves out settings that come from environment variables. */
function parseSettings(text: string): { file: string; key: string; value: string }[] {
  const items = text.split("\0");
  return items.flatMap((origin, index) => {
    if (index % 2 === 1 || !origin.startsWith("file:")) return [];
    const [key = "", ...lines] = items[index + 1]!.split("\n");
    return { file: origin.slice("file:".length), key, value: lines.join("\n") };
  });
}
