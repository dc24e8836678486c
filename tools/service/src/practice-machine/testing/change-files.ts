import { dirname } from "node:path";
import type { Dice } from "./create-dice.ts";
import type { WorkFolder } from "./create-work-folder.ts";

const NEW =
  "new.txt -n :x ü/é.txt app/[n].ts src/new.js src/build/new.js key.pem .env config/.env.local debug.log cache/c cache/d \
coverage/r.html node_modules/p/i.js dist/out.js .claude/worktrees/w/w.txt".split(" ");

/** Changes up to six files of a repository, each in one of the ways in which people change files. */
export function changeFiles(
  { dice, work }: { dice: Dice; work: WorkFolder },
  folder: string,
  /** The folder that a sparse checkout leaves out, such as "src/". The default fits no path. */
  leftOut = "/",
): void {
  const entries = work.askGit(folder, "ls-files", "-t", "-z").split("\0");
  // Leaves out files in conflicts, for which git refuses many commands, and those such as .gitignore, which affect all.
  const usual = entries.filter((entry) => /^H (?!\.git)/.test(entry)).map((entry) => entry.slice(2));
  const tracked = new Set(usual.filter((path) => !path.startsWith(leftOut) && work.isFile(`${folder}/${path}`)));
  const pick = () => dice.pick([...tracked]);
  const ways = {
    new: () => work.write(`${folder}/${findNewName()}`, "new"),
    added() {
      const path = findNewName();
      work.write(`${folder}/${path}`, "added");
      work.git(folder, "add", "--force", ...dice.pick([[], ["--intent-to-add"]]), `./${path}`);
    },
    changed: () => work.write(`${folder}/${pick()}`, "changed"),
    runnable: () => work.makeRunnable(`${folder}/${pick()}`),
    staged() {
      const path = pick();
      work.write(`${folder}/${path}`, "staged");
      work.git(folder, "add", "--force", "--", path);
      if (dice.chance(0.5)) work.write(`${folder}/${path}`, "changed after it was staged");
    },
    hidden() {
      const path = take();
      work.git(folder, "update-index", dice.pick(["--skip-worktree", "--assume-unchanged"]), "--", path);
      work.write(`${folder}/${path}`, "hidden");
    },
    deleted: () => work.remove(`${folder}/${take()}`),
    forgotten: () => work.git(folder, "rm", "--quiet", "--force", "--cached", "--", take()),
    moved() {
      const [from, to] = [take(), findNewName()];
      work.makeFolder(dirname(`${folder}/${to}`));
      work.git(folder, "mv", "--", from, to);
    },
    linked() {
      const path = `${folder}/${take()}`;
      work.remove(path);
      work.link(dice.pick(["a.txt", "../a.txt", "/nowhere"]), path);
    },
    replacedByFolder() {
      const path = `${folder}/${take()}`;
      work.remove(path);
      work.write(`${path}/inner.txt`, "new");
    },
    replacedByFile() {
      if (!tracked.delete("docs/d.md")) return;
      work.remove(`${folder}/docs`);
      work.write(`${folder}/docs`, "new");
    },
  };
  const names = Object.keys(ways) as (keyof typeof ways)[];
  for (let left = dice.count(6); left > 0; left--) {
    ways[dice.pick<keyof typeof ways>(tracked.size > 0 ? names : ["new", "added"])]();
  }

  function findNewName(): string {
    const free = NEW.filter((path) => !path.startsWith(leftOut) && !work.exists(`${folder}/${path}`));
    return free.length > 0 ? dice.pick(free) : `${work.steps.length}.txt`;
  }

  /** Picks a file for a change, and hides it from later ones, which git would refuse. */
  function take(): string {
    const path = pick();
    tracked.delete(path);
    return path;
  }
}
