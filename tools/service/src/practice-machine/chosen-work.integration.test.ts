/*
 * Dirties a repository and its submodule in the same ways, bundles them under four combinations of
 * choices, and rebuilds a machine's copy from the bundle. Files hold either "committed" or "here",
 * so the text found on the machine tells which version of a file arrived. The order counts:
 * untracked files are listed and the local work is read, then one more file changes, and only then
 * are the payloads made.
 */
import { existsSync, globSync, readFileSync, rmSync, statSync } from "node:fs";
import { join } from "node:path";
import { createDesktopInitUntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { createProjectRepoPayloads } from "@orvane/init-prep/bundle/create-project-repo-payloads";
import { readLocalWork } from "@orvane/init-prep/local-work/local-work";
import { enumerateUntrackedFileTree } from "@orvane/init-prep/local-work/untracked-file-tree";
import { claimDesktopProjectLayout } from "@orvane/init-prep/project/project-layout";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { rebuildRepository } from "./rebuild-repository.ts";

const TRACKED = [
  "changed",
  "changed.bin",
  "deleted",
  "hidden",
  "hidden.bin",
  "late",
  "left-out",
  "same",
  "same.bin",
  "shown",
];
/**
 * "added", "new" and "new-left-out" aren't in TRACKED, so they are new to git. "late" isn't here,
 * as it may change only after the local work was read.
 */
const CHANGED = ["added", "changed", "changed.bin", "hidden", "hidden.bin", "left-out", "new", "new-left-out", "shown"];

// The repository's own Git LFS files travel with their present content in any case: git has only pointers to them.
test.each([
  [true, true, ["changed", "changed.bin", "new", "shown"], ["changed", "changed.bin", "new", "shown"]],
  [true, false, ["changed", "changed.bin"], []],
  [false, true, ["changed.bin", "new", "shown"], ["new", "shown"]],
  [false, false, ["changed.bin"], []],
])(
  "a machine gets what was chosen (changes: %s, new files: %s)",
  async (copyLocalChanges, areNewTaken, own, inSubmodule) => {
    const project = createTestProject();
    const { createRepo, git, root, write } = project;
    const fill = (folder: string, names: readonly string[], text: string) =>
      write(Object.fromEntries(names.map((name) => [join(folder, name), `${text}\n`])));
    createRepo("lib", { ".gitattributes": "*.bin filter=lfs -text\n" });
    createRepo("shop", { ".gitattributes": "*.bin filter=lfs -text\n" });
    git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
    // The submodule goes first: `add --all` in the shop then records the submodule's second
    // commit, which has the tracked files.
    for (const folder of ["shop/lib", "shop"]) {
      fill(folder, TRACKED, "committed");
      git(folder, "config", "filter.lfs.clean", "git-lfs clean -- %f");
      git(folder, "add", "--all");
      git(folder, "commit", "--quiet", "--message=Second");
      // Both flags make git take these files as unchanged, so the edits that follow don't show in
      // its status. They belong to index entries, so the files must be added first.
      git(folder, "update-index", "--skip-worktree", "hidden", "shown");
      git(folder, "update-index", "--assume-unchanged", "hidden.bin");
      fill(folder, CHANGED, "here");
      // Written again with the same content. Git doesn't read the file, and considers it changed.
      fill(folder, ["same"], "committed");
      // Otherwise `git diff` would refresh the index by itself and drop "same" from its output.
      git(folder, "config", "diff.autoRefreshIndex", "false");
      rmSync(join(root, folder, "deleted"));
      git(folder, "add", "added", "left-out");
    }

    const projectLayout = await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: join(root, "shop") });
    const { defaultExclusions } = await enumerateUntrackedFileTree({ projectLayout });
    // "shown" is taken off the default exclusions and so travels like a new file. The second part
    // adds "added", "new-left-out", "lib/added" and "lib/new-left-out".
    const excludedPaths = [
      ...defaultExclusions.excludedPaths.filter((path) => !path.endsWith("shown")),
      ...["", "lib/"].flatMap((prefix) => ["added", "new-left-out"].map((path) => prefix + path)),
    ];
    const localWork = await readLocalWork(projectLayout);
    // If this came before `readLocalWork`, "late" would be an ordinary change, and no warning
    // about it would be due.
    for (const folder of ["shop/lib", "shop"]) fill(folder, ["late"], "here");
    const bundleRoot = join(root, "bundle");
    const { projectRepos, repoPayloads } = await createProjectRepoPayloads({
      dirtyWorktree: { copyLocalChanges, copyUntrackedIndependently: true, localWork },
      gitSigningSetup: null,
      includeUntrackedArchives: areNewTaken,
      leftOut: { paths: [], has: (path) => path.endsWith("/left-out") },
      projectLayout,
      repoSshSetup: null,
      stagingRoot: bundleRoot,
      untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher({ version: 1, excludedPaths }),
    });
    await rebuildRepository({ bundleRoot, repo: projectRepos[0]!, repoRoot: join(root, "machine") });

    const machine = join(root, "machine");
    const find = (text: string) =>
      globSync("{,lib/}*", { cwd: machine }).filter((path) => holds(join(machine, path), text));
    // With changes off and new files on, the root has "changed.bin", "new" and "shown", but the
    // submodule only "new" and "shown".
    expect(find("here\n").sort()).toEqual([...own, ...inSubmodule.map((path) => `lib/${path}`)].sort());
    expect(find("committed\n")).toEqual(expect.arrayContaining(["same.bin", "lib/same.bin", "hidden"]));
    expect(existsSync(join(machine, "deleted"))).toBe(!copyLocalChanges);
    // Both choices together give "late" and "lib/late", changes alone give "late", and without
    // changes the list is empty.
    const warn = (name: string) => (copyLocalChanges ? [name, ...(areNewTaken ? [`lib/${name}`] : [])] : []);
    expect(repoPayloads.leftHere.late.sort()).toEqual(warn("late"));
    // The file was unticked while it was new, and added to git later.
    expect(repoPayloads.leftHere.unticked.sort()).toEqual(warn("added"));
  },
);

/**
 * The glob also yields folders such as `lib`, and reading one would throw, so the type is checked
 * first.
 */
function holds(path: string, text: string): boolean {
  return statSync(path).isFile() && readFileSync(path, "utf8") === text;
}
