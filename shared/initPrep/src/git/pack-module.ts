import { globSync, mkdirSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { realpath, rm } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { isStrayCopy } from "./all-references.ts";
import { assertOwnHistory } from "./assert-own-history.ts";
import { copyGitEntry } from "./copy-git-entry.ts";
import { dropDiskSettings } from "./drop-disk-settings.ts";
import { findEntry } from "./find-entry.ts";
import { isBehindLink } from "./is-behind-link.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { type IsLeftOut, mayHaveStashes, readStashes } from "./read-stashes.ts";
import { readStorageSettings } from "./read-storage-settings.ts";
import { ignoreExit, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";

/** Say which commits a submodule has. */
const HISTORY = ["HEAD", "refs", "reftable", "packed-refs", "logs", "shallow"];
const SETTINGS = ["config", "config.worktree"];

/** Large histories take many minutes. */
const TIMEOUT_MS = 2 * 60 * 60_000;
/** Forty for each object. */
const MAX_LIST_BYTES = 500 * 1024 ** 2;

export interface ModuleOptions {
  /** The repository that has the submodules. */
  repoRoot: string;
  /** Gets paths from that repository's root; null where all may travel. */
  isLeftOut: IsLeftOut | null;
  /** Gets the path of a submodule from the repository's root, whose stashes stay here. */
  onStashesLeftHere(path: string): void;
}

/** Packs the git directories in a folder, each at its place: that of "libs/a" lies in "modules/libs/a". */
export async function packModules(source: string, copy: string, options: ModuleOptions): Promise<void> {
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    // A link leads to somewhere on this computer.
    if (!entry.isDirectory()) continue;
    const folder = join(source, entry.name);
    const folderCopy = join(copy, entry.name);
    const isGitDir = findEntry(join(folder, "HEAD")) && findEntry(join(folder, "objects"));
    if (!isGitDir) {
      await packModules(folder, folderCopy, options);
      continue;
    }
    await packModule(folder, folderCopy, options).catch(async (error) => {
      if (await isCheckedOut(await realpath(folder), options.repoRoot)) throw error;
      // Git keeps those of former submodules. Nobody notices that one lacks commits.
      ignoreExit(128)(error);
      await rm(folderCopy, { recursive: true });
    });
  }
}

/** Whether a submodule, at any depth, has this git directory. */
async function isCheckedOut(gitDir: string, folder: string): Promise<boolean> {
  for (const path of (await readIndexFacts(folder)).submodules) {
    const submodule = join(folder, path);
    if (isBehindLink(folder, `${path}/.git`) || !findEntry(join(submodule, ".git"))) continue;
    if (locateGitDir(submodule).gitDir === gitDir || (await isCheckedOut(gitDir, submodule))) return true;
  }
  return false;
}

/**
 * Copies a submodule's git directory, with the objects that its branches, stashes and logs lead to. Others may be a key that
 * somebody has added and taken back, and some it may only borrow.
 */
export async function packModule(source: string, copy: string, options: ModuleOptions): Promise<void> {
  const copyEntries = async (names: readonly string[]) => {
    for (const name of names)
      if (findEntry(join(source, name))) await copyGitEntry(join(source, name), join(copy, name));
  };
  mkdirSync(join(copy, "objects/pack"), { recursive: true, mode: 0o700 });
  await copyEntries(HISTORY);
  await assertOwnHistory({ folder: copy, gitDir: copy, original: source });
  const refs = join(copy, "refs");
  mkdirSync(refs, { recursive: true, mode: 0o700 });
  const strayCopies = readdirSync(refs, { encoding: "utf8", recursive: true }).filter(isStrayCopy);
  for (const path of strayCopies) rmSync(join(refs, path), { recursive: true, force: true });
  // Its own could name programs for git to run, so they come last.
  writeFileSync(join(copy, "config"), describeStorage(await readStorageSettings(source)));

  const env = {
    ...gitEnvironment(),
    ...INSPECTION_ENVIRONMENT,
    GIT_DIR: ".",
    GIT_WORK_TREE: ".",
    // Git takes a quoted path for one, whatever is in it.
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(await realpath(join(source, "objects"))),
  };
  const git = (args: readonly string[], input?: string) =>
    runGit(copy, ["-c", "core.hooksPath=/dev/null", ...args], {
      env,
      input,
      maxBuffer: MAX_LIST_BYTES,
      timeoutMs: TIMEOUT_MS,
    });
  await leaveStashes();
  await packObjects();
  // There is none without a commit, nor where a partial clone lacks folders.
  await git(["read-tree", "HEAD"]).catch(ignoreExit(128));

  // A machine that notes there where the submodule's files lie would write to where a link leads.
  const settings = SETTINGS.filter((name) => findEntry(join(source, name))?.isFile());
  await copyEntries([...settings, "info", "hooks"]);
  for (const name of settings) dropDiskSettings(join(copy, name));
  if (findEntry(join(source, "modules"))?.isDirectory()) {
    await packModules(join(source, "modules"), join(copy, "modules"), options);
  }

  async function packObjects(): Promise<void> {
    const isPartial = globSync("*.promisor", { cwd: join(source, "objects/pack") }).length > 0;
    const all = ["--all", "--reflog"];
    const pack = ["pack-objects", "--quiet", "--delta-base-offset", "--non-empty"];
    if (!isPartial) return void (await git([...pack, ...all, "objects/pack/pack"]));
    const objects = await git(["rev-list", "--objects", "--no-object-names", "--missing=allow-any", ...all]);
    const names = await git([...pack, "objects/pack/pack"], `${objects}\n`);
    // Says that its origin has the others.
    for (const name of names.split("\n")) if (name) writeFileSync(join(copy, `objects/pack/pack-${name}.promisor`), "");
  }

  async function leaveStashes(): Promise<void> {
    const { isLeftOut, onStashesLeftHere, repoRoot } = options;
    if (!isLeftOut) return;
    const path = mayHaveStashes(copy)
      ? relative(await realpath(repoRoot), await findFolder()).replaceAll(sep, "/")
      : "";
    const { commits, stayHere } = await readStashes({
      git,
      gitDir: copy,
      isLeftOut: (file, isNew) => isLeftOut(`${path}/${file}`, isNew),
    });
    if (commits.length > 0) return;
    // With their log.
    await git(["update-ref", "-d", "refs/stash"]);
    if (stayHere) onStashesLeftHere(path);
  }

  /** Where its files lie, or lay. */
  async function findFolder(): Promise<string> {
    const gitDir = await realpath(source);
    const readPlace = ["config", "--get", "core.worktree"];
    const place = await runGit(gitDir, readPlace, { env: { ...env, GIT_DIR: gitDir } }).catch(ignoreExit(1));
    return place ? resolve(gitDir, place) : dirname(gitDir);
  }
}

function describeStorage(settings: ReadonlyMap<string, string>): string {
  const extensions = Array.from(settings, ([key, value]) => `\t${key.replace("extensions.", "")} = ${value}\n`);
  const version = settings.size > 0 ? 1 : 0;
  return `[core]\n\trepositoryformatversion = ${version}\n[extensions]\n${extensions.join("")}`;
}
