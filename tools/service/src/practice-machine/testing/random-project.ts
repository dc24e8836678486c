import { basename, dirname, join } from "node:path";
import { changeFiles } from "./change-files.ts";
import { createDice, type Dice } from "./create-dice.ts";
import { createWorkFolder } from "./create-work-folder.ts";

/** A random project with what real work leaves in Git, such as stashes, submodules and merge conflicts. */
export interface RandomProject {
  /** The dice that made the project, for further choices by the same seed. */
  dice: Dice;
  /** Holds the project and the repositories from which its submodules were cloned. */
  workRoot: string;
  homeDir: string;
  projectRoot: string;
  /** Shell commands that make the same project again, then a comment for each choice in the review. */
  steps: string[];
}

const COMMITTED = [
  ...["-f", "HEAD", "g h.txt", " lead", "trail ", "ünï.txt", "conf.yml", "docs/d.md", "src/b.js", "src/build/c.js"],
  ...["app/[id]/*.ts", "q\"t'.txt", "tab\there", "back\\slash"],
];
const BESIDE = ".env notes/plan.md notes/key.pem infra/main.tf infra/.env infra/build/o.js dist/o.js".split(" ");
const IGNORED = [".env*", "*.log", "*.pem", "node_modules/", "cache/"];
const SNAPSHOTS = ["checkpoints/1", "jj/keep/1", "original/refs/heads/main", "wip/main"];
const SETTINGS = [
  ["status.showUntrackedFiles", "no"],
  ["diff.ignoreSubmodules", "all"],
  ["diff.noprefix", "true"],
  ["core.autocrlf", "input"],
  ["core.splitIndex", "true"],
  ["core.untrackedCache", "true"],
  ["feature.manyFiles", "true"],
  ["submodule.recurse", "true"],
  ["color.ui", "always"],
] as const;

export function createRandomProject(seed: number): RandomProject {
  const dice = createDice(seed);
  const work = createWorkFolder();
  const { askGit, exists, git, put, root, steps, write } = work;
  const change = (folder: string, leftOut?: string) => changeFiles({ dice, work }, folder, leftOut);

  const project = "work/app";
  if (dice.chance(0.4)) createRepo(project);
  else {
    for (const name of ["api", "web", "g h", "-x"].slice(0, 1 + dice.count(3))) createRepo(`${project}/${name}`);
    for (const path of dice.some(BESIDE, 0.5)) write(`${project}/${path}`, "beside");
    if (dice.chance(0.2)) createRepo(`${project}/group/tool`);
  }
  return { dice, homeDir: join(root, "home"), projectRoot: join(root, project), steps, workRoot: join(root, "work") };

  function createRepo(folder: string): void {
    startRepo(folder);
    const hasCommits = dice.chance(0.9);
    change(folder, hasCommits ? growRepo(folder) : undefined);
  }

  /** Adds commits, and at random much else. Returns the folder that a sparse checkout leaves out, if there is one. */
  function growRepo(folder: string): string | undefined {
    commit(folder);
    const hasBranch = dice.chance(0.3);
    if (hasBranch) addBranch(folder);
    if (dice.chance(0.25)) addSubmodule(folder);
    if (dice.chance(0.25)) stash(folder);
    if (dice.chance(0.2)) keepSnapshot(folder);
    if (dice.chance(0.2)) takeBackCommit(folder);
    if (dice.chance(0.2)) stashOnMistake(folder);
    if (dice.chance(0.2)) stashOnMergedBranch(folder);
    if (dice.chance(0.2)) addInnerRepo(folder);
    if (dice.chance(0.15)) {
      git(folder, "checkout", "--quiet", "--detach");
      write(`${folder}/a.txt`, "on no branch");
      commit(folder);
    }
    if (dice.chance(0.4)) git(folder, "config", ...dice.pick(SETTINGS));
    if (dice.chance(0.1)) return leaveOut(folder, "src/");
    if (hasBranch && dice.chance(0.3)) leaveConflict(folder);
    return undefined;
  }

  function startRepo(folder: string): void {
    git(".", "init", "--quiet", "--initial-branch=main", "--template=", folder);
    if (dice.chance(0.6)) put(`${folder}/.gitignore`, dice.some(IGNORED, 0.7).join("\n"));
    if (dice.chance(0.2)) put(`${folder}/.git/info/exclude`, "cache/");
    if (dice.chance(0.15)) {
      put(`${folder}/.gitattributes`, "*.bin filter=lfs diff=lfs merge=lfs -text");
      for (const way of ["clean", "smudge"]) git(folder, "config", `filter.lfs.${way}`, `git-lfs ${way} -- %f`);
      for (const name of ["film.bin", "src/b.bin"]) write(`${folder}/${name}`, "large");
    }
    for (const name of ["a.txt", ...dice.some(COMMITTED, 0.6)]) write(`${folder}/${name}`, "committed");
  }

  function commit(folder: string): void {
    git(folder, "add", "--all");
    git(folder, "commit", "--quiet", "--message=Work");
  }

  function addBranch(folder: string): void {
    git(folder, "switch", "--quiet", "--create", "other");
    for (const name of ["a.txt", "other.txt"]) write(`${folder}/${name}`, "on another branch");
    commit(folder);
    git(folder, "switch", "--quiet", "main");
  }

  /** Stops in the middle of a merge or the like. */
  function leaveConflict(folder: string): void {
    for (const name of ["a.txt", ...dice.some(["other.txt"], 0.3)]) write(`${folder}/${name}`, "on this branch");
    commit(folder);
    try {
      git(folder, dice.pick(["merge", "cherry-pick", "rebase"]), "other");
    } catch (error) {
      if (!askGit(folder, "ls-files", "--unmerged")) throw error;
    }
  }

  function leaveOut(folder: string, leftOut: string): string {
    git(folder, "sparse-checkout", "set", "--no-cone", "/*", `!/${leftOut}`);
    const paths = askGit(folder, "ls-files", "-z", "--", leftOut).split("\0").filter(Boolean);
    for (const path of dice.some(paths, 0.3)) write(`${folder}/${path}`, "changed all the same");
    return leftOut;
  }

  function stash(folder: string): void {
    for (const name of ["a.txt", ".env", "stashed.txt"]) write(`${folder}/${name}`, "stashed");
    git(folder, "stash", "push", "--quiet", ...dice.pick([[], ["--include-untracked"], ["--all"]]));
    // Most people write a new .env at once: nothing runs without it.
    if (dice.chance(0.7)) write(`${folder}/.env`, "new");
  }

  /** Keeps changes in a ref of its own, as tools do to undo what an agent has done. */
  function keepSnapshot(folder: string): void {
    for (const name of ["a.txt", ".env", "snapshot.txt"]) write(`${folder}/${name}`, "in a snapshot");
    git(folder, "stash", "push", "--quiet", "--all");
    git(folder, "update-ref", `refs/${dice.pick(SNAPSHOTS)}`, "stash");
    git(folder, "stash", "drop", "--quiet");
    if (dice.chance(0.3)) git(folder, "pack-refs", "--all");
  }

  /** Makes a commit and undoes it, so that only the reflog still has it. */
  function takeBackCommit(folder: string): void {
    commitMistake(folder);
    git(folder, "reset", "--quiet", dice.pick(["--mixed", "--hard"]), "HEAD~1");
  }

  /** Leaves a stash that builds on a commit which was undone. */
  function stashOnMistake(folder: string): void {
    const secret = commitMistake(folder);
    write(`${folder}/a.txt`, "stashed on a mistake");
    git(folder, "stash", "push", "--quiet");
    if (dice.chance(0.5)) {
      git(folder, "rm", "--quiet", "--cached", secret);
      git(folder, "commit", "--quiet", "--amend", "--message=Work");
    } else git(folder, "reset", "--quiet", dice.pick(["--mixed", "--hard"]), "HEAD~1");
  }

  /** Leaves a stash that builds on a branch which was squashed into the main one and deleted. */
  function stashOnMergedBranch(folder: string): void {
    git(folder, "switch", "--quiet", "--create", "topic");
    for (const content of ["on a merged branch", "on a merged branch, changed"]) {
      for (const name of ["topic.txt", "src/build/topic.js"]) write(`${folder}/${name}`, content);
      git(folder, "add", "--force", "topic.txt", "src/build/topic.js");
      git(folder, "commit", "--quiet", "--message=Topic");
    }
    write(`${folder}/topic.txt`, "stashed on a merged branch");
    git(folder, "stash", "push", "--quiet");
    git(folder, "switch", "--quiet", "main");
    git(folder, "merge", "--quiet", "--squash", "topic");
    git(folder, "commit", "--quiet", "--message=Merge");
    git(folder, "branch", "--quiet", "-D", "topic");
  }

  function commitMistake(folder: string): string {
    const secret = dice.pick(["key.pem", ".env"]);
    for (const name of ["a.txt", secret]) write(`${folder}/${name}`, "committed by mistake");
    git(folder, "add", "--force", "a.txt", secret);
    git(folder, "commit", "--quiet", "--message=Mistake");
    return secret;
  }

  function addSubmodule(folder: string): void {
    if (!exists("work/lib")) {
      startRepo("work/lib");
      commit("work/lib");
      if (dice.chance(0.3)) {
        startRepo("work/deep");
        commit("work/deep");
        cloneSubmodule("work/lib", "work/deep", "deep");
      }
    }
    const path = dice.pick(["lib", "vendor/lib"]);
    cloneSubmodule(folder, "work/lib", path);
    if (dice.chance(0.3)) moveSubmodule(folder, path);
    const inners = [`${folder}/${path}`, `${folder}/${path}/deep`].filter((each) => exists(`${each}/.git`));
    for (const inner of dice.some(inners, 0.3)) askUncommitted(inner);
    for (const inner of inners) {
      if (dice.chance(0.2)) stash(inner);
      if (dice.chance(0.2)) keepSnapshot(inner);
      if (dice.chance(0.3)) takeBackCommit(inner);
      if (dice.chance(0.2)) stashOnMistake(inner);
      if (dice.chance(0.3)) recordOnNoBranch(inner);
      if (dice.chance(0.3)) {
        write(`${inner}/a.txt`, "committed in a submodule");
        commit(inner);
      }
      change(inner);
    }
  }

  /** Makes the outer repository's history record a commit that is on none of the submodule's branches. */
  function recordOnNoBranch(inner: string): void {
    const [outer, name] = [dirname(inner), basename(inner)];
    git(inner, "switch", "--quiet", "--detach");
    write(`${inner}/a.txt`, "on no branch");
    commit(inner);
    for (const branch of [[], ["main"]]) {
      if (branch.length > 0) git(inner, "switch", "--quiet", ...branch);
      git(outer, "commit", "--quiet", "--message=Record", "--", name);
    }
  }

  /** Makes a commit that is on no branch, and that only the outer repository's index or one of its stashes records. */
  function askUncommitted(inner: string): void {
    const [outer, name] = [dirname(inner), basename(inner)];
    git(inner, "switch", "--quiet", "--detach");
    write(`${inner}/a.txt`, "on no branch");
    commit(inner);
    git(outer, "add", "--", name);
    git(inner, "switch", "--quiet", "main");
    if (dice.chance(0.5)) return;
    write(`${outer}/stashed.txt`, "stashed beside a submodule");
    git(outer, "add", "--", "stashed.txt");
    git(outer, "stash", "push", "--quiet");
  }

  /** Moves a submodule to another place and back. Meanwhile the repository records a commit there. */
  function moveSubmodule(folder: string, path: string): void {
    git(folder, "mv", path, "moved");
    git(folder, "commit", "--quiet", "--message=Move");
    recordOnNoBranch(`${folder}/moved`);
    git(folder, "mv", "moved", path);
    git(folder, "commit", "--quiet", "--message=Move back");
  }

  function cloneSubmodule(folder: string, origin: string, path: string): void {
    // `git submodule add` leaves the git directory of an existing clone in the submodule's folder.
    if (dice.chance(0.2)) git(".", "clone", "--quiet", origin, `${folder}/${path}`);
    const borrowed = dice.chance(0.3) ? ["--reference", join(root, origin)] : [];
    const submodule = ["-c", "protocol.file.allow=always", "submodule", "--quiet"];
    git(folder, ...submodule, "add", ...borrowed, join(root, origin), path);
    git(folder, ...submodule, "update", "--init", "--recursive");
    git(folder, "commit", "--quiet", "--message=Submodule");
  }

  function addInnerRepo(folder: string): void {
    const inner = `${folder}/tools/inner`;
    startRepo(inner);
    commit(inner);
    if (dice.chance(0.5)) {
      git(folder, "add", "tools/inner");
      git(folder, "commit", "--quiet", "--message=Inner");
    }
    change(inner);
  }
}
