import { globSync, mkdirSync, readdirSync, writeFileSync } from "node:fs";
import { realpath, rm } from "node:fs/promises";
import { dirname, join, relative, resolve, sep } from "node:path";
import { runTogether } from "@orvane/forgebay-core/run-together";
import { adaptDrivers } from "./adapt-drivers.ts";
import { assertOwnHistory } from "./assert-own-history.ts";
import { copyGitEntry } from "./copy-git-entry.ts";
import { dropDiskSettings } from "./drop-disk-settings.ts";
import { findEntry } from "./find-entry.ts";
import { isBehindLink } from "./is-behind-link.ts";
import { keepReferences } from "./keep-references.ts";
import { locateGitDir } from "./locate-git-dir.ts";
import { readIndexFacts } from "./read-index-facts.ts";
import { createRecordedCommits, type RecordedCommits } from "./read-recorded-commits.ts";
import { doBringLeftOut, type LeftOut, mayHaveStashes, readStashes } from "./read-stashes.ts";
import { readStorageSettings } from "./read-storage-settings.ts";
import { ignoreExit, MAX_LIST_BYTES, runGit } from "./run-command.ts";
import { gitEnvironment, INSPECTION_ENVIRONMENT } from "./start-command.ts";
import { isTravellingReference } from "./travelling-references.ts";

/** The entries of a git directory that say which commits a submodule has. */
const HISTORY = ["HEAD", "refs", "reftable", "packed-refs", "logs", "shallow"];
const SETTINGS = ["config", "config.worktree"];

/** Large histories take many minutes. */
const TIMEOUT_MS = 2 * 60 * 60_000;

export interface ModuleOptions {
  /** The repository that has the submodules, at any depth. */
  repoRoot: string;
  /** What mustn't travel. Its paths begin at the repository's root. */
  leftOut: LeftOut;
  /** Returns the submodules' commits that the repository around them records. */
  readRecorded(): Promise<RecordedCommits>;
  /** Called for each submodule whose stashes stay here, with its path from the repository's root. */
  onStashesLeftHere(path: string): void;
}

/** Packs the git directories in a folder, each at its place: that of "libs/a" lies in "modules/libs/a". */
export async function packModules(source: string, copy: string, options: ModuleOptions): Promise<void> {
  for (const entry of readdirSync(source, { withFileTypes: true })) {
    // Also skips links to folders, which may lead anywhere on this computer.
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
      // Git keeps the git directories of former submodules. One that lacks commits is left out, as nobody uses it.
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
 * Copies a submodule's git directory, with the commits to which its references and stashes lead, and those that the
 * repository around it records. Other objects, which its logs may still name, stay here: one can be a key that somebody
 * has committed or added, and taken back.
 */
export async function packModule(source: string, copy: string, options: ModuleOptions): Promise<void> {
  const copyEntries = async (names: readonly string[]) => {
    for (const name of names)
      if (findEntry(join(source, name))) await copyGitEntry(join(source, name), join(copy, name));
  };
  mkdirSync(join(copy, "objects/pack"), { recursive: true, mode: 0o700 });
  await copyEntries(HISTORY);
  await assertOwnHistory({ folder: copy, gitDir: copy, original: source });
  mkdirSync(join(copy, "refs"), { recursive: true, mode: 0o700 });
  // For now, only the storage format: the submodule's other settings could make git run programs in the steps below.
  writeFileSync(join(copy, "config"), describeStorage(await readStorageSettings(source)));

  const env = {
    ...gitEnvironment(),
    ...INSPECTION_ENVIRONMENT,
    GIT_DIR: ".",
    GIT_WORK_TREE: ".",
    // Quoted, since git would split a path at certain characters.
    GIT_ALTERNATE_OBJECT_DIRECTORIES: JSON.stringify(await realpath(join(source, "objects"))),
  };
  const git = (args: readonly string[], input?: string) =>
    runGit(copy, ["-c", "core.hooksPath=/dev/null", ...args], {
      env,
      input,
      maxBuffer: MAX_LIST_BYTES,
      timeoutMs: TIMEOUT_MS,
    });
  const stashes = await chooseStashes();
  // Beside a reftable, git needs the stub "refs/heads", which `keepReferences` would delete.
  if (findEntry(join(copy, "reftable"))) await leaveTabledReferences();
  else keepReferences(copy, (name) => isTravellingReference(name, stashes));
  const others = [...stashes, ...(await findRecordedCommits())];
  await runTogether(
    () => packObjects(others),
    // Fails without a commit, and where a partial clone lacks trees. The copy then has no index.
    () => git(["read-tree", "HEAD"]).catch(ignoreExit(128)),
  );

  // Leaves out symlinks: the machine writes into these settings where the submodule's files lie, and would change a
  // symlink's target.
  const settings = SETTINGS.filter((name) => findEntry(join(source, name))?.isFile());
  await copyEntries([...settings, "info", "hooks"]);
  for (const name of settings) dropDiskSettings(join(copy, name));
  await adaptDrivers(copy, ...settings.map((name) => join(source, name)));
  if (findEntry(join(source, "modules"))?.isDirectory()) {
    const readRecorded = createRecordedCommits({ folder: await findFolder(), others });
    await packModules(join(source, "modules"), join(copy, "modules"), { ...options, readRecorded });
  }

  async function packObjects(others: readonly string[]): Promise<void> {
    const isPartial = globSync("*.promisor", { cwd: join(source, "objects/pack") }).length > 0;
    const input = others.join("\n");
    const pack = ["pack-objects", "--quiet", "--delta-base-offset", "--non-empty"];
    if (!isPartial) return void (await git([...pack, "--all", "objects/pack/pack"], input));
    const list = ["rev-list", "--objects", "--no-object-names", "--missing=allow-any", "--all", "--stdin"];
    const names = await git([...pack, "objects/pack/pack"], `${await git(list, input)}\n`);
    // Tells git that the submodule's origin has the missing objects.
    for (const name of names.split("\n")) if (name) writeFileSync(join(copy, `objects/pack/pack-${name}.promisor`), "");
  }

  /** Finds recorded commits that no reference leads to: in a submodule, most people commit without a branch. */
  async function findRecordedCommits(): Promise<string[]> {
    const forgotten = await git(["rev-list", "--reflog", "--not", "--all", ...stashes]);
    if (!forgotten) return [];
    const { byNames, byOthers } = await options.readRecorded();
    const recorded = forgotten.split("\n").filter((commit) => byNames.has(commit) || byOthers.has(commit));
    const others = recorded.filter((commit) => !byNames.has(commit));
    if (others.length === 0 || typeof options.leftOut !== "function") return recorded;
    // Leaves out the commits that only a stash or a staged change records, if one holds a file that mustn't travel.
    const stayHere = await doBringLeftOut(git, others, adaptLeftOut(await findPath()));
    return stayHere ? recorded.filter((commit) => byNames.has(commit)) : recorded;
  }

  async function leaveTabledReferences(): Promise<void> {
    const names = (await git(["for-each-ref", "--format=%(refname)"])).split("\n");
    const others = names.filter((name) => name && !isTravellingReference(name, stashes));
    // Deletes the references' logs, too. Without `--no-deref`, it would delete what a symbolic reference leads to.
    await git(["update-ref", "--no-deref", "--stdin"], others.map((name) => `delete ${name}\n`).join(""));
  }

  async function chooseStashes(): Promise<string[]> {
    const path = mayHaveStashes(copy) ? await findPath() : "";
    const { commits, stayHere } = await readStashes({ git, gitDir: copy, leftOut: adaptLeftOut(path) });
    if (stayHere) options.onStashesLeftHere(path);
    return commits;
  }

  function adaptLeftOut(path: string): LeftOut {
    const { leftOut } = options;
    return typeof leftOut === "function" ? (file, isNew) => leftOut(`${path}/${file}`, isNew) : leftOut;
  }

  async function findPath(): Promise<string> {
    return relative(await realpath(options.repoRoot), await findFolder()).replaceAll(sep, "/");
  }

  /** Where the submodule's files lie, or lay before they were deleted. */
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
