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

/** Writes into copied settings as whom the person commits there. */
export type KeepAuthor = (repo: { metadataRoot: string; repoRoot: string }) => Promise<void>;

/**
 * People have git take their name and address for work from a file of its own, which stays here. Without it, they would commit
 * with their private ones, or not at all.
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
    // Git takes a start for the question, and most people have one name and address for all.
    if (isSimple && !maySettingsHold(repoRoot, /\[include/i)) return;
    const copy = join(metadataRoot, "config");
    // A link leads to the person's own file.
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

/** Takes what `git config --show-origin -z` prints, and leaves out what a variable says. */
function parseSettings(text: string): { file: string; key: string; value: string }[] {
  const items = text.split("\0");
  return items.flatMap((origin, index) => {
    if (index % 2 === 1 || !origin.startsWith("file:")) return [];
    const [key = "", ...lines] = items[index + 1]!.split("\n");
    return { file: origin.slice("file:".length), key, value: lines.join("\n") };
  });
}
