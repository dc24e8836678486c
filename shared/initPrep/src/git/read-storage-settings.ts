import { readFileSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "./is-file.ts";
import { ignoreExit, runGit } from "./run-command.ts";

/**
 * Settings by which a git directory keeps its objects and references in another form than the usual one. Since git 2.54 they
 * can also name another folder for the references, which may be anybody's: then this fails.
 */
export async function readStorageSettings(gitDir: string): Promise<Map<string, string>> {
  const path = join(gitDir, "config");
  // Few have any, and git takes a start for the question.
  if (!isFile(path) || !/objectformat|refstorage/i.test(readFileSync(path, "latin1"))) return new Map();
  const query = ["config", "--file", path, "-z", "--get-regexp", "^extensions\\.(objectformat|refstorage)$"];
  // In the git directory itself, git fails once a submodule's folder is deleted.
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
