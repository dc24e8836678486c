import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { ignoreExit, runGit } from "./run-command.ts";

/**
 * Reads the settings for how a git directory stores its objects and references, if that isn't the usual format. Since
 * git 2.54, they can also name another folder for the references. Then this fails: the folder may be anybody's.
 */
export async function readStorageSettings(gitDir: string): Promise<Map<string, string>> {
  const path = join(gitDir, "config");
  // Avoids starting git for most repositories, which have none of these settings.
  if (!isFile(path) || !/objectformat|refstorage/i.test(readFileSync(path, "latin1"))) return new Map();
  const query = ["config", "--file", path, "-z", "--get-regexp", "^extensions\\.(objectformat|refstorage)$"];
  // Runs in "/": in the git directory itself, git fails once a submodule's folder is deleted.
  const settings = (await runGit("/", query).catch(ignoreExit(1)))?.split("\0") ?? [];
  return new Map(
    settings.filter(Boolean).map((setting) => {
      const [key = "", ...value] = setting.split("\n");
      if (/^\w+$/.test(value.join())) return [key, value.join()];
      throw new Error(
        `The repository takes its history from elsewhere, by its setting ${key}. Clone the repository again.`,
      );
    }),
  );
}
