import { chmodSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { findEntry } from "@orvane/init-prep/git/find-entry";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";

/** A folder that records all that is done in it. Paths are relative to it. */
export type WorkFolder = ReturnType<typeof createWorkFolder>;

export function createWorkFolder() {
  const { git: askGit, root, write: writeFiles } = createTestProject();
  const steps: string[] = [];
  let words = 0;
  const log = (...words: string[]) => steps.push(words.map(quote).join(" ").replaceAll(root, "$PWD"));
  const find = (path: string) => findEntry(join(root, path));
  return {
    root,
    /** Shell commands by which anybody gets the same folder. */
    steps,
    askGit,
    exists: (path: string) => find(path) !== undefined,
    isFile: (path: string) => find(path)?.isFile() === true,
    write,
    put,
    makeFolder,
    git(folder: string, ...args: string[]): void {
      log("git", "-C", folder, ...args);
      askGit(folder, ...args);
    },
    link(target: string, path: string): void {
      log("ln", "-s", target, path);
      symlinkSync(target, join(root, path));
    },
    makeRunnable(path: string): void {
      log("chmod", "+x", path);
      chmodSync(join(root, path), 0o755);
    },
    remove(path: string): void {
      log("rm", "-r", path);
      rmSync(join(root, path), { recursive: true });
    },
  };

  /** Writes a line with `what`, the path and a unique word, by which it can be found elsewhere. */
  function write(path: string, what: string): void {
    words += 1;
    put(path, `${what} /${path} tok${words}x`);
  }

  function put(path: string, line: string): void {
    makeFolder(dirname(path));
    steps.push(`echo ${quote(line)} > ${quote(path)}`);
    writeFiles({ [path]: `${line}\n` });
  }

  function makeFolder(path: string): void {
    if (find(path)) return;
    log("mkdir", "-p", path);
    mkdirSync(join(root, path), { recursive: true });
  }
}

function quote(text: string): string {
  return /^[\w./:=+-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}
