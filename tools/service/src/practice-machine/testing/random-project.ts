import { lstatSync, mkdirSync, rmSync, symlinkSync } from "node:fs";
import { dirname, join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { createDice, type Dice } from "./create-dice.ts";

/** A project as somebody could have it after a few odd weeks. */
export interface RandomProject {
  /** Goes on rolling where the project ends. */
  dice: Dice;
  /** Holds the project and the other repositories that it knows. */
  workRoot: string;
  homeDir: string;
  projectRoot: string;
  /** Shell commands by which anybody gets the same project, then as comments what was ticked for it. */
  steps: string[];
}

const COMMITTED = ["-f", "g h.txt", " lead", "ünï.txt", "conf.yml", "docs/d.md", "src/b.js", "src/build/c.js"];
const NEW =
  "new.txt -n ü/é.txt src/new.js src/build/new.js key.pem .env config/.env.local debug.log cache/c coverage/r.html \
node_modules/p/i.js dist/out.js .claude/worktrees/w/w.txt".split(" ");
const BESIDE = ".env notes/plan.md notes/key.pem infra/main.tf infra/.env infra/build/o.js dist/o.js".split(" ");
const IGNORED = [".env*", "*.log", "*.pem", "node_modules/", "cache/"];
const SETTINGS = [
  ["status.showUntrackedFiles", "no"],
  ["diff.ignoreSubmodules", "all"],
  ["diff.noprefix", "true"],
  ["core.autocrlf", "input"],
  ["core.splitIndex", "true"],
] as const;

export function createRandomProject(seed: number): RandomProject {
  const test = createTestProject();
  const dice = createDice(seed);
  const steps: string[] = [];
  let words = 0;

  const project = "work/app";
  if (dice.chance(0.4)) createRepo(project);
  else {
    for (const name of ["api", "web", "g h", "-x"].slice(0, 1 + dice.count(3))) createRepo(`${project}/${name}`);
    for (const path of dice.some(BESIDE, 0.5)) write(`${project}/${path}`, "beside");
    if (dice.chance(0.2)) createRepo(`${project}/group/tool`);
  }
  const place = (path: string) => join(test.root, path);
  return { dice, homeDir: place("home"), projectRoot: place(project), steps, workRoot: place("work") };

  function createRepo(folder: string): void {
    startRepo(folder);
    if (dice.chance(0.1)) {
      changeFiles(folder);
      return;
    }
    commit(folder);
    const hasBranch = dice.chance(0.3);
    if (hasBranch) addBranch(folder);
    if (dice.chance(0.25)) addSubmodule(folder);
    if (dice.chance(0.25)) stash(folder);
    if (dice.chance(0.2)) addInnerRepo(folder);
    if (dice.chance(0.15)) {
      git(folder, "checkout", "--quiet", "--detach");
      write(`${folder}/a.txt`, "on no branch");
      commit(folder);
    }
    if (dice.chance(0.3)) git(folder, "config", ...dice.pick(SETTINGS));
    if (dice.chance(0.1)) {
      leaveOutFolder(folder, "src/");
      changeFiles(folder, "src/");
      return;
    }
    if (hasBranch && dice.chance(0.3)) leaveMerge(folder);
    changeFiles(folder);
  }

  function startRepo(folder: string): void {
    mkdirSync(join(test.root, folder), { recursive: true });
    git(".", "init", "--quiet", "--initial-branch=main", "--template=", folder);
    if (dice.chance(0.6)) put(`${folder}/.gitignore`, dice.some(IGNORED, 0.7).join("\n"));
    if (dice.chance(0.15)) {
      put(`${folder}/.gitattributes`, "*.bin filter=lfs diff=lfs merge=lfs -text");
      keepLargeFiles(folder);
      write(`${folder}/film.bin`, "large");
      write(`${folder}/src/b.bin`, "large");
    }
    for (const name of ["a.txt", ...dice.some(COMMITTED, 0.6)]) write(`${folder}/${name}`, "committed");
  }

  function keepLargeFiles(folder: string): void {
    git(folder, "config", "filter.lfs.clean", "git-lfs clean -- %f");
    git(folder, "config", "filter.lfs.smudge", "git-lfs smudge -- %f");
  }

  function commit(folder: string): void {
    git(folder, "add", "--all");
    git(folder, "commit", "--quiet", "--message=Work");
  }

  function addBranch(folder: string): void {
    git(folder, "switch", "--quiet", "--create", "other");
    write(`${folder}/a.txt`, "on another branch");
    write(`${folder}/other.txt`, "on another branch");
    commit(folder);
    git(folder, "switch", "--quiet", "main");
  }

  function leaveMerge(folder: string): void {
    write(`${folder}/a.txt`, "on this branch");
    commit(folder);
    steps.push(`git -C ${quote(folder)} merge other`);
    try {
      test.git(folder, "merge", "other");
    } catch {
      // Fails if it was anything but a conflict.
      test.git(folder, "rev-parse", "--verify", "MERGE_HEAD");
    }
  }

  function leaveOutFolder(folder: string, leftOut: string): void {
    git(folder, "sparse-checkout", "set", "--no-cone", "/*", `!/${leftOut}`);
    const paths = test.git(folder, "ls-files", "-z", "--", leftOut).split("\0").filter(Boolean);
    for (const path of dice.some(paths, 0.3)) write(`${folder}/${path}`, "changed all the same");
  }

  function stash(folder: string): void {
    write(`${folder}/a.txt`, "stashed");
    for (const name of [".env", "stashed.txt"]) write(`${folder}/${name}`, "stashed");
    const all = dice.pick([[], ["--include-untracked"], ["--all"]]);
    git(folder, "stash", "push", "--quiet", ...all);
    // Nothing runs without it.
    if (dice.chance(0.7)) write(`${folder}/.env`, "new");
  }

  function addSubmodule(folder: string): void {
    const path = dice.pick(["lib", "vendor/lib"]);
    if (!exists("work/lib")) {
      startRepo("work/lib");
      commit("work/lib");
      if (dice.chance(0.3)) {
        startRepo("work/deep");
        commit("work/deep");
        cloneSubmodule("work/lib", "work/deep", "deep");
      }
    }
    cloneSubmodule(folder, "work/lib", path);
    const inner = [path, `${path}/deep`].filter((each) => exists(`${folder}/${each}/.git`));
    for (const each of inner) {
      const place = `${folder}/${each}`;
      if (dice.chance(0.2)) stash(place);
      if (dice.chance(0.3)) {
        write(`${place}/a.txt`, "committed in a submodule");
        commit(place);
      }
      changeFiles(place);
    }
  }

  function cloneSubmodule(folder: string, origin: string, path: string): void {
    const options = dice.chance(0.3) ? ["--reference", join(test.root, origin)] : [];
    const allow = ["-c", "protocol.file.allow=always", "submodule", "--quiet"];
    git(folder, ...allow, "add", ...options, join(test.root, origin), path);
    git(folder, ...allow, "update", "--init", "--recursive");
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
    changeFiles(inner);
  }

  function changeFiles(folder: string, leftOut = "/"): void {
    const entries = test.git(folder, "ls-files", "-t", "-z").split("\0");
    // Git refuses much for those in a conflict and those that a sparse checkout leaves out. Its own would change all others.
    const usual = entries.filter((entry) => /^H (?!\.git)/.test(entry)).map((entry) => entry.slice(2));
    const isFile = (path: string) => lstatSync(join(test.root, folder, path)).isFile();
    const tracked = new Set(usual.filter((path) => !path.startsWith(leftOut) && isFile(path)));
    const change = {
      new: () => write(`${folder}/${findNewName()}`, "new"),
      added() {
        const path = findNewName();
        write(`${folder}/${path}`, "added");
        git(folder, "add", "--force", ...dice.pick([[], ["--intent-to-add"]]), "--", path);
      },
      changed: () => write(`${folder}/${pickTracked()}`, "changed"),
      staged() {
        const path = pickTracked();
        write(`${folder}/${path}`, "staged");
        git(folder, "add", "--force", "--", path);
        if (dice.chance(0.5)) write(`${folder}/${path}`, "changed after it was staged");
      },
      hidden() {
        const path = takeTracked();
        git(folder, "update-index", dice.pick(["--skip-worktree", "--assume-unchanged"]), "--", path);
        write(`${folder}/${path}`, "hidden");
      },
      deleted: () => remove(`${folder}/${takeTracked()}`),
      forgotten: () => git(folder, "rm", "--quiet", "--force", "--cached", "--", takeTracked()),
      moved() {
        const [from, to] = [takeTracked(), findNewName()];
        makeFolder(dirname(`${folder}/${to}`));
        git(folder, "mv", "--", from, to);
      },
      linked() {
        const path = `${folder}/${takeTracked()}`;
        remove(path);
        words += 1;
        steps.push(`ln -s tok${words}x ${quote(path)}`);
        symlinkSync(`tok${words}x`, join(test.root, path));
      },
    };
    const kinds = Object.keys(change) as (keyof typeof change)[];
    for (let left = dice.count(6); left > 0; left--) {
      change[dice.pick<keyof typeof change>(tracked.size > 0 ? kinds : ["new", "added"])]();
    }

    function findNewName(): string {
      const free = NEW.filter((path) => !path.startsWith(leftOut) && !exists(`${folder}/${path}`));
      return free.length > 0 ? dice.pick(free) : `${words}.txt`;
    }

    function pickTracked(): string {
      return dice.pick([...tracked]);
    }

    function takeTracked(): string {
      const path = pickTracked();
      tracked.delete(path);
      return path;
    }
  }

  /** Each content has a word of its own, and says where it comes from. */
  function write(path: string, what: string): void {
    words += 1;
    put(path, `${what} /${path} tok${words}x`);
  }

  function put(path: string, line: string): void {
    makeFolder(dirname(path));
    steps.push(`echo ${quote(line)} > ${quote(path)}`);
    test.write({ [path]: `${line}\n` });
  }

  function remove(path: string): void {
    steps.push(`rm ${quote(path)}`);
    rmSync(join(test.root, path));
  }

  function makeFolder(path: string): void {
    if (exists(path)) return;
    steps.push(`mkdir -p ${quote(path)}`);
    mkdirSync(join(test.root, path), { recursive: true });
  }

  function git(folder: string, ...args: string[]): void {
    steps.push(`git -C ${quote(folder)} ${args.map(quote).join(" ")}`.replaceAll(test.root, "$PWD"));
    test.git(folder, ...args);
  }

  function exists(path: string): boolean {
    return !!lstatSync(join(test.root, path), { throwIfNoEntry: false });
  }
}

function quote(text: string): string {
  return /^[\w./:=-]+$/.test(text) ? text : `'${text.replaceAll("'", "'\\''")}'`;
}
