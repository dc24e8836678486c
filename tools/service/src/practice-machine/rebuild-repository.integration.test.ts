/*
 * Checks that a repository staged on one side and rebuilt on the other is the same in its files
 * and in what git says about it. Each test arranges a repository "shop" in a temporary project,
 * `stage` packs it into a bundle beside it, and `rebuildRepository` builds the folder "machine"
 * from that bundle. The first test runs through a table of arrangements, while the others cover
 * filters, pipes and stashes, where the machine's result differs from the original or depends on
 * choices. `readTree` turns a folder into a plain object, so that files, modes and links can be
 * compared at once.
 */
import { execFileSync } from "node:child_process";
import {
  chmodSync,
  readdirSync,
  readFileSync,
  readlinkSync,
  rmSync,
  statSync,
  symlinkSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { createDesktopInitUntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { createProjectRepoPayloads } from "@orvane/init-prep/bundle/create-project-repo-payloads";
import { claimDesktopProjectLayout } from "@orvane/init-prep/project/project-layout";
import { createTestProject, type TestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test, vi } from "vitest";
import { rebuildRepository } from "./rebuild-repository.ts";

/**
 * Names that break careless parsing of git's output: git quotes some of them, a line break splits
 * others, "-dash" looks like an option and "a => b" like git's notation for a rename.
 */
const ODD_NAMES = ["tab\there", "line\nend", 'quote"d', "back\\slash", " blanks ", "ünï", "-dash", "a => b"];
const nameOddly = (folder: string, content: string) =>
  Object.fromEntries(ODD_NAMES.map((name) => [`${folder}/${name}`, content]));

/** Settings that make patches easy to read for people and useless for machines. */
const PERSONAL_SETTINGS = `
[color]
	ui = always
[diff]
	external = true
	noprefix = true
	submodule = log
	ignoreSubmodules = all
	context = 0
[diff "text"]
	textconv = "echo for people #"
[filter "lfs"]
	clean = git-lfs clean -- %f
	smudge = git-lfs smudge -- %f
	process = git-lfs filter-process
	required = true
`;

/**
 * The questions are split at blanks before they go to git, so no argument in them may contain one.
 */
const LOCAL_CHANGES = ["status --porcelain", "diff", "diff --cached"];
/**
 * `fsck` belongs here because equal refs don't prove that the objects behind them arrived. It
 * looks for missing ones that can be reached.
 */
const HISTORY = [
  "for-each-ref",
  "log --all --oneline --graph",
  "stash list",
  "branch --show-current",
  "branch --remotes",
  "fsck --connectivity-only --no-dangling",
];

// Each row has a name, the function that arranges "shop", and the questions that both sides must
// answer alike. Rows with only `HISTORY` don't compare git's view of the local changes, but the
// files on disk are compared in every row.
test.each<[name: string, arrange: (project: TestProject) => void, same: string[]]>([
  ["every kind of change", changeEverything, [...LOCAL_CHANGES, ...HISTORY, "show stash@{1}", "submodule status"]],
  ["no commit yet", startProject, LOCAL_CHANGES],
  ["a new branch beside others", startBranch, [...LOCAL_CHANGES, "branch --show-current"]],
  ["a shallow clone", cloneShallowly, [...LOCAL_CHANGES, ...HISTORY]],
  ["a linked worktree with a detached HEAD", linkWorktree, [...LOCAL_CHANGES, ...HISTORY]],
  ["a history that no branch names", leaveBranches, [...LOCAL_CHANGES, ...HISTORY]],
  ["a merge with conflicts", leaveConflicts, HISTORY],
  ["large files", keepLargeFiles, [...LOCAL_CHANGES, ...HISTORY]],
  ["a filter of its own", filterFiles, [...LOCAL_CHANGES, ...HISTORY]],
  ["work in submodules", changeSubmodules, LOCAL_CHANGES],
  ["submodules whose git directories lie elsewhere", moveGitDirs, HISTORY],
  ["changes that git is told to pass over", hideChanges, HISTORY],
])("a machine rebuilds a repository: %s", async (_name, arrange, same) => {
  const project = createTestProject();
  const { git, root, write } = project;
  arrange(project);
  // Written after the arrangement and outside of "shop", so the settings neither influence how the
  // repository came about nor count among its files.
  write({ settings: PERSONAL_SETTINGS });
  vi.stubEnv("GIT_CONFIG_GLOBAL", join(root, "settings"));
  // Asks git for patches without context lines, which `git apply` refuses by default. Staging has
  // to get usable patches in spite of it.
  vi.stubEnv("GIT_DIFF_OPTS", "-u0");
  const bundle = await stage(root);
  // The settings are there to disturb staging alone. The questions and the rebuilding run without
  // them, or the answers themselves would be distorted.
  vi.unstubAllEnvs();

  const ask = (folder: string) => same.map((question) => git(folder, ...question.split(" ")));
  // Files are compared with their modes and link targets, so a change that git's answers don't
  // show still makes the test fail.
  const expected = { answers: ask("shop"), files: readTree(join(root, "shop")) };
  await rebuildRepository({ ...bundle, repoRoot: join(root, "machine") });
  expect({ answers: ask("machine"), files: readTree(join(root, "machine")) }).toEqual(expected);
});

test("encrypted files stay encrypted on a machine, which has no key", async () => {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("shop", { ".gitattributes": "*.key filter=git-crypt\n" });
  // Stands in for git-crypt, which keeps its key there.
  write({ "shop/.git/git-crypt/key": "", "shop/a.key": "secret\n" });
  for (const way of ["clean", "smudge"]) {
    // One command serves both ways, as shifting letters by 13 twice gives the original. Without
    // the key file `test` fails, and `required` turns that into an error of git instead of letting
    // the content through.
    git("shop", "config", `filter.git-crypt.${way}`, "test -e .git/git-crypt/key && tr a-z n-za-m");
  }
  git("shop", "config", "filter.git-crypt.required", "true");
  git("shop", "add", "a.key");
  git("shop", "commit", "--quiet", "--message=Second");
  await rebuildRepository({ ...(await stage(root)), repoRoot: join(root, "machine") });
  // The machine has the content as git stores it: "secret" shifted by 13 letters is "frperg".
  expect(readFileSync(join(root, "machine/a.key"), "utf8")).toBe("frperg\n");
  // A machine that ran the filter would fail here for want of the key, and one that took the
  // readable file would show a change.
  expect(git("machine", "status", "--porcelain")).toBe("");
});

test("a machine doesn't need the programs with which git filters files here", async () => {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("lib", { ".gitattributes": "*.a filter=a\n*.b filter=b\n", ".gitignore": "venv\n" });
  // A clone of "lib" brings the same attributes and ignore rules along, so "shop" and its
  // submodule can go through the same steps.
  git(".", "clone", "--quiet", "lib", "shop");
  // Git refuses to clone submodules from local paths unless the file protocol is allowed.
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
  // The submodule comes first, as `add --all` in "shop" then records the commit just made in it.
  for (const folder of ["shop/lib", "shop"]) {
    write({ [`${folder}/venv/strip`]: "tr -d 0-9", [`${folder}/x.a`]: "a1\n", [`${folder}/x.b`]: "b1\n" });
    // Makes the file older than the index, as git would read it again otherwise.
    utimesSync(join(root, folder, "x.b"), 0, 0);
    // One filter names its program by an absolute path and the other by a relative one. Neither
    // will exist on the machine: `venv` is ignored by git, and "shop" is deleted before the
    // rebuilding.
    for (const [name, program] of Object.entries({ a: `${root}/${folder}/venv/strip`, b: "venv/strip" })) {
      git(folder, "config", `filter.${name}.clean`, `sh ${program}`);
      git(folder, "config", `filter.${name}.required`, "true");
    }
    git(folder, "add", "--all");
    git(folder, "commit", "--quiet", "--message=Second");
    // Changes x.a after the commit, while x.b keeps "b1" on disk and "b" in git, as its filter
    // strips digits.
    write({ [`${folder}/x.a`]: "changed\n" });
  }
  const bundle = await stage(root);
  rmSync(join(root, "shop"), { recursive: true });
  await rebuildRepository({ ...bundle, repoRoot: join(root, "machine") });
  for (const folder of ["machine/lib", "machine"]) {
    // x.a arrives with its local change. x.b has no change in git's eyes, so it arrives as
    // committed, "b" without the digit.
    expect(readTree(join(root, folder))).toMatchObject({ "/x.a": "644 changed\n", "/x.b": "644 b\n" });
    // Commits in the submodule first, so that the outer commit has a new state of "lib" to record.
    // This also shows that committing works without the filter programs.
    git(folder, "commit", "--quiet", "--all", "--message=Third");
    // x.b must not be listed: its content on the machine is the one git has stored.
    expect(git(folder, "show", "--format=", "--name-only")).toBe(folder === "machine" ? "lib\nx.a\n" : "x.a\n");
  }
});

test("a machine gets a committed file that a program has replaced by a pipe", async () => {
  const { createRepo, root, write } = createTestProject();
  createRepo("shop", { "a.txt": "1\n", "settings.env": "A=1\n" });
  write({ "shop/a.txt": "2\n" });
  rmSync(join(root, "shop/settings.env"));
  // Opening a pipe that nobody writes to blocks, so staging must not try to read it. The machine
  // gets the committed "A=1" instead, and the change to a.txt still arrives.
  execFileSync("mkfifo", [join(root, "shop/settings.env")]);
  await rebuildRepository({ ...(await stage(root)), repoRoot: join(root, "machine") });
  expect(readTree(join(root, "machine"))).toMatchObject({ "/a.txt": "644 2\n", "/settings.env": "644 A=1\n" });
});

// The last column says whether the stashes travel. In the third row "shop/lib/.env" is in no
// stash, and excluding "dist/" doesn't hold the stashes back, although one contains dist/a.js.
test.each([
  ["with a file unticked in the review", { leftOut: ["shop/.env"] }, false],
  ["with an unticked new file", { excludedPaths: [".env"] }, false],
  ["without such a file", { leftOut: ["shop/lib/.env"], excludedPaths: ["dist/"] }, true],
])("stashes travel only if none holds a file that is left out: %s", async (_place, choices, travels) => {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("shop", { ".gitignore": ".env\n", "a.txt": "1\n" });
  write({ "shop/a.txt": "2\n" });
  // The older stash holds only the change to a.txt. It still stays behind when the newer one
  // contains a file that is left out.
  git("shop", "stash", "--quiet");
  write({ "shop/.env": "secret\n", "shop/dist/a.js": "" });
  // `--all` also stashes ignored files, which puts `.env` into the stash and removes it from disk.
  git("shop", "stash", "--quiet", "--all");
  // Moves the stash's ref into `packed-refs`, so a stash that stays here has to be missing from
  // that file too.
  git("shop", "pack-refs", "--all");
  const stashes = git("shop", "stash", "list");
  const { repoPayloads, ...bundle } = await stage(root, choices);
  expect(repoPayloads.leftHere.stashes).toEqual(travels ? [] : ["shop"]);
  await rebuildRepository({ ...bundle, repoRoot: join(root, "machine") });
  expect(git("machine", "stash", "list")).toBe(travels ? stashes : "");
  // `fsck` also reports dangling objects, so empty output means that nothing of a stash left
  // behind has come along unnoticed.
  expect(git("machine", "fsck", "--full")).toBe("");
});

/** Makes a bundle of the project "shop". */
async function stage(root: string, { excludedPaths = [], leftOut = [] }: Record<string, string[]> = {}) {
  // Callers name files relative to `root`, as in "shop/.env", while staging compares absolute
  // paths.
  const paths = leftOut.map((path) => join(root, path));
  const bundleRoot = join(root, "bundle");
  const { projectRepos, repoPayloads } = await createProjectRepoPayloads({
    leftOut: { paths, has: (path) => paths.includes(path) },
    dirtyWorktree: { copyLocalChanges: true },
    gitSigningSetup: null,
    includeUntrackedArchives: true,
    projectLayout: await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: join(root, "shop") }),
    repoSshSetup: null,
    stagingRoot: bundleRoot,
    untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher({ version: 1, excludedPaths }),
  });
  // "shop" is the repository at the project's root, and the first entry is the one that the tests
  // rebuild. `repoPayloads` also tells what was left here.
  return { bundleRoot, repo: projectRepos[0]!, repoPayloads };
}

function changeEverything({ createRepo, git, root, write }: TestProject) {
  const numbers = "1\n2\n3\n4\n5\n6\n7\n8\n9\n";
  createRepo("lib", { "lib.c": "1\n" });
  // The attribute ties the text files to the `textconv` of the personal settings, which would
  // otherwise have no effect on their patches.
  createRepo("shop", {
    ".gitattributes": "*.txt diff=text\n",
    "both.txt": numbers,
    "crlf.txt": "a\r\nb\r\n",
    "deleted.txt": "1\n",
    "deleted-staged.txt": "1\n",
    "file-to-folder": "1\n",
    "file-to-link": "1\n",
    "folder-to-file/x": "1\n",
    "forgotten.txt": "1\n",
    "no-line-end.txt": "1",
    "old name.txt": numbers,
    "run.sh": "",
    ...nameOddly("tracked", "1\n"),
  });
  // The zero byte makes git treat the file as binary. Its third byte tells the states apart: 2 is
  // committed, 3 staged and 4 only on disk.
  writeFileSync(join(root, "shop/image"), Buffer.from([0, 1, 2, 255]));
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "vendor/lib");
  git("shop", "add", "--all");
  git("shop", "commit", "--quiet", "--message=Second");
  // A tag with the branch's name makes the short name "main" ambiguous, so refs have to be told
  // apart by their full names.
  git("shop", "tag", "main");
  // Makes two stashes, as only the newest is held by the ref itself and older ones by its reflog.
  // `stash@{1}` is the one with "first".
  for (const content of ["first", "second"]) {
    write({ "shop/both.txt": content });
    git("shop", "stash", "--quiet");
  }

  git("shop", "mv", "old name.txt", "new name.txt");
  git("shop", "rm", "--quiet", "deleted-staged.txt", "file-to-folder");
  // Removes the file from the index but not from disk, so it is both deleted in the index and
  // untracked.
  git("shop", "rm", "--quiet", "--cached", "forgotten.txt");
  // Only the first "1" is replaced, so the staged change lies in the first line of both.txt.
  write({ "shop/both.txt": numbers.replace("1", "staged"), "shop/file-to-folder/x": "", "shop/new.txt": "new\n" });
  writeFileSync(join(root, "shop/image"), Buffer.from([0, 1, 3, 255]));
  chmodSync(join(root, "shop/run.sh"), 0o755);
  git("shop", "add", "both.txt", "file-to-folder", "image", "new.txt", "run.sh");

  // Keeps the staged first line and changes the last one too. The file then has a staged and an
  // unstaged change, which must not merge into one.
  write({ "shop/both.txt": numbers.replace("1", "staged").replace("9", "unstaged"), "shop/no-line-end.txt": "1\n" });
  // Mixes line ends within one file, so any conversion on the way would show.
  write({ "shop/crlf.txt": "a\r\nb\nc\r\n", ...nameOddly("shop/tracked", "2\n"), ...nameOddly("shop/untracked", "") });
  writeFileSync(join(root, "shop/image"), Buffer.from([0, 1, 4, 255]));
  for (const path of ["deleted.txt", "file-to-link", "folder-to-file"])
    rmSync(join(root, "shop", path), { recursive: true });
  // A file takes the place of the deleted folder. Together with the link below and the staged
  // `file-to-folder`, this covers paths that change their type.
  write({ "shop/folder-to-file": "" });
  symlinkSync("both.txt", join(root, "shop/file-to-link"));
  symlinkSync("/nowhere", join(root, "shop/untracked/link"));
  // Git itself records only whether a file is executable, so the full mode 751 survives only if it
  // travels with the untracked file.
  chmodSync(join(root, "shop/untracked/-dash"), 0o751);
  write({ "lib/lib.c": "2\n" });
  git("lib", "commit", "--quiet", "--all", "--message=Second");
  // Moves the submodule to a commit that "shop" hasn't recorded. The personal setting
  // `ignoreSubmodules = all` would hide exactly this change.
  git("shop/vendor/lib", "pull", "--quiet");
  // Set last, so the steps above run without it. From here on commands such as `checkout` and
  // `reset` also descend into submodules.
  git("shop", "config", "submodule.recurse", "true");
}

function startProject({ git, write }: TestProject) {
  write({ "shop/staged.txt": "1\n", "shop/both.txt": "1\n" });
  // HEAD names a branch that has no commit, so there is nothing to compare the index with. The
  // empty template leaves `.git` without the usual hooks and `info` folder.
  git("shop", "init", "--quiet", "--initial-branch=first", "--template=");
  git("shop", "add", "--all");
  write({ "shop/both.txt": "2\n", "shop/untracked.txt": "" });
}

function startBranch({ createRepo, git, write }: TestProject) {
  createRepo("shop", { "a.txt": "1\n", "b.txt": "1\n" });
  write({ "shop/a.txt": "2\n" });
  git("shop", "stash", "--quiet");
  git("shop", "pack-refs", "--all");
  // HEAD now names a branch without commits, although "main" and a stash exist as packed refs. The
  // switch also removes the tracked files from disk.
  git("shop", "switch", "--quiet", "--orphan", "pages");
  write({ "shop/index.html": "1\n", "shop/untracked.txt": "1\n" });
  git("shop", "add", "index.html");
}

function cloneShallowly({ createRepo, git, root, write }: TestProject) {
  createRepo("origin", { "a.txt": "1\n" });
  for (const content of ["2\n", "3\n"]) {
    write({ "origin/a.txt": content });
    git("origin", "commit", "--quiet", "--all", `--message=${content}`);
  }
  git(".", "clone", "--quiet", "--depth=2", `file://${root}/origin`, "shop");
  write({ "shop/a.txt": "4\n" });
}

function leaveBranches({ createRepo, git }: TestProject): void {
  createRepo("shop");
  git("shop", "switch", "--quiet", "--detach");
  // Only the detached HEAD still leads to the commit, so copying branches alone would lose it.
  git("shop", "branch", "--quiet", "--delete", "--force", "main");
}

function linkWorktree({ createRepo, git, root, write }: TestProject) {
  createRepo("lib");
  createRepo("main", { "a.txt": "1\n" });
  git("main", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
  git("main", "commit", "--quiet", "--message=Second");
  // In a linked worktree `.git` is a file that points into the main repository, so refs and
  // objects lie outside of "shop".
  git("main", "worktree", "add", "--quiet", "--detach", "../shop");
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "update", "--init");
  // This commit can be reached only from the worktree's own HEAD, not from a branch.
  git("shop", "commit", "--quiet", "--allow-empty", "--message=On no branch");
  git("shop/lib", "commit", "--quiet", "--allow-empty", "--message=Second");
  git("shop", "add", "lib");
  // Both worktrees have a changed a.txt, and the machine must get the one from "shop".
  write({ "main/a.txt": "not this one\n", "shop/a.txt": "2\n" });
}

function leaveConflicts({ createRepo, git, root, write }: TestProject) {
  // Each file meets the merge differently: both.txt changes on both sides, gone-here.txt is
  // deleted on one and changed on the other, "kind" becomes a folder on one only, and other.txt
  // merges without conflict.
  createRepo("shop", { "both.txt": "1\n", "gone-here.txt": "1\n", kind: "1\n", "other.txt": "1\n" });
  git("shop", "switch", "--quiet", "--create", "other");
  rmSync(join(root, "shop/kind"));
  write({ "shop/both.txt": "2\n", "shop/gone-here.txt": "2\n", "shop/kind/x": "2\n", "shop/other.txt": "2\n" });
  // `commit --all` takes only files that git already tracks, so the new `kind/x` has to be added
  // first.
  git("shop", "add", "kind");
  git("shop", "commit", "--quiet", "--all", "--message=Two");
  git("shop", "switch", "--quiet", "main");
  write({ "shop/both.txt": "3\n", "shop/kind": "3\n" });
  rmSync(join(root, "shop/gone-here.txt"));
  git("shop", "commit", "--quiet", "--all", "--message=Three");
  // The merge has to fail, as its conflicts are what the case is about.
  expect(() => git("shop", "merge", "other")).toThrow("git merge");
  write({ "shop/gone-here.txt": "4\n" });
}

function keepLargeFiles({ createRepo, git, root, write }: TestProject) {
  createRepo("shop", { ".gitattributes": "*.bin filter=lfs diff=lfs merge=lfs -text\n" });
  // Only the `clean` filter is set, so adding a file stores a pointer while its content stays on
  // disk.
  git("shop", "config", "filter.lfs.clean", "git-lfs clean -- %f");
  const add = () => git("shop", "add", "--all");
  write(
    Object.fromEntries(
      ["deleted", "folder/moved", "kept", "staged", "unstaged"].map((name) => [`shop/${name}.bin`, "1\0"]),
    ),
  );
  add();
  // Commits early.bin as if it had no LFS attribute yet: the history has its content instead of a pointer.
  const stored = git("shop", "hash-object", "-w", "--no-filters", "kept.bin").trim();
  // Writes the entry straight into the index, past the `clean` filter that a plain `add` would
  // run.
  git("shop", "update-index", "--add", "--cacheinfo", `100644,${stored},early.bin`);
  write({ "shop/early.bin": "1\0" });
  git("shop", "commit", "--quiet", "--message=Second");
  // Makes sure that the filter really ran. Without pointers in the history the case would test
  // ordinary files.
  expect(git("shop", "show", "HEAD:kept.bin")).toContain("git-lfs");
  write({ "shop/staged.bin": "2\0", "shop/new.bin": "new\0" });
  git("shop", "add", "new.bin", "staged.bin");
  write({ "shop/unstaged.bin": "3\0", "shop/untracked.bin": "4\0", "disk/moved.bin": "1\0" });
  rmSync(join(root, "shop/deleted.bin"));
  rmSync(join(root, "shop/folder"), { recursive: true });
  // Git counts a tracked file behind a link as deleted, although `folder/moved.bin` can still be
  // opened through it with the committed content.
  symlinkSync(join(root, "disk"), join(root, "shop/folder"));
}

function filterFiles({ createRepo, git, write }: TestProject) {
  createRepo("shop", { ".gitattributes": "*.txt filter=loud\n" });
  // Git stores capitals while the disk has small letters, so taking one form for the other shows
  // in the diffs or in the files.
  git("shop", "config", "filter.loud.clean", "tr a-z A-Z");
  git("shop", "config", "filter.loud.smudge", "tr A-Z a-z");
  write({ "shop/staged.txt": "staged\n", "shop/both.txt": "staged\n" });
  git("shop", "add", "--all");
  write({ "shop/both.txt": "changed\n" });
}

/** One submodule is replaced by a linked worktree, and another renamed after it was cloned. */
function moveGitDirs({ createRepo, git, root, write }: TestProject): void {
  createRepo("shop");
  createRepo("lib", { "src/a.txt": "1\n" });
  for (const path of ["linked", "renamed"])
    git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, path);
  // Changes the name in `.gitmodules` only. The git directory stays under the old name, so it
  // can't be found by the new one.
  git("shop", "config", "--file=.gitmodules", "--rename-section", "submodule.renamed", "submodule.new");
  git("shop", "commit", "--quiet", "--all", "--message=Submodules");
  git("shop", "submodule", "--quiet", "deinit", "linked");
  // `deinit` empties the folder but keeps the git directory. With both gone, the worktree below
  // takes the submodule's place, and its data lies in "lib".
  rmSync(join(root, "shop/.git/modules/linked"), { recursive: true });
  git("lib", "worktree", "add", "--quiet", "--detach", `${root}/shop/linked`);
  write({ "shop/linked/new.txt": "2\n" });
}

/** Adds submodules as git clones them, one that was cloned before it was added, and one that `.gitmodules` lacks. */
function changeSubmodules({ createRepo, git, root, write }: TestProject) {
  createRepo("lib", {
    "changed.c": "1\n",
    "file-to-folder": "1\n",
    "file-to-link": "1\n",
    "folder-to-file/x": "1\n",
    "kept.c": "1\n",
    "staged.c": "1\n",
  });
  createRepo("shop");
  // Cloned by hand, "early" keeps a real `.git` folder inside, whereas the other submodules have
  // theirs under `.git/modules` of "shop".
  git("shop", "clone", "--quiet", "../lib", "early");
  for (const path of ["lib", "early", "deleted"]) {
    git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, path);
  }
  // A submodule within a submodule. As it is already cloned, the `add` below clones nothing and
  // needs no permission for the file protocol.
  git("shop/lib", "clone", "--quiet", `${root}/lib`, "inner");
  git("shop/lib", "submodule", "--quiet", "add", `${root}/lib`, "inner");
  // "shop" recorded "lib" before this commit and doesn't add it again, so the submodule is also
  // one commit ahead of what "shop" expects.
  git("shop/lib", "commit", "--quiet", "--message=Inner");
  createRepo("shop/nameless", { "lib.c": "1\n" });
  // Adding a folder that is a repository records its commit without an entry in `.gitmodules`, so
  // git knows no URL for it.
  git("shop", "add", "nameless");
  git("shop", "commit", "--quiet", "--message=Second");
  rmSync(join(root, "shop/deleted"), { recursive: true });
  // Both ways of keeping the git directory get the same staged, unstaged, untracked and type
  // changes.
  for (const path of ["shop/lib", "shop/early"]) {
    write({ [`${path}/changed.c`]: "2\n", [`${path}/new.c`]: "2\n", [`${path}/staged.c`]: "2\n" });
    git(path, "add", "staged.c");
    for (const name of ["file-to-folder", "file-to-link", "folder-to-file"]) {
      rmSync(join(root, path, name), { recursive: true });
    }
    write({ [`${path}/file-to-folder/x`]: "2\n", [`${path}/folder-to-file`]: "2\n" });
    symlinkSync("kept.c", join(root, path, "file-to-link"));
  }
}

function hideChanges({ createRepo, git, root, write }: TestProject) {
  createRepo("shop", {
    "a.env": "1\n",
    "b.env": "1\n",
    "both.txt": "1\n",
    "left-out/.gitattributes": "*.txt text\n",
    "left-out/c.txt": "1\n",
    "left-out/changed.txt": "1\n",
    "folder-to-file/kept/empty.txt": "",
  });
  // Takes `left-out/` off the disk while the index keeps its files. Their absence is no deletion,
  // and they must be absent on the machine too.
  git("shop", "sparse-checkout", "set", "--no-cone", "/*", "!/left-out/");
  write({ "shop/left-out/changed.txt": "2\n" });
  // Splits the index into two files, so copying `.git/index` alone wouldn't be enough, and tells
  // git not to look for changes in a.env.
  git("shop", "update-index", "--split-index", "--assume-unchanged", "a.env");
  git("shop", "update-index", "--skip-worktree", "b.env");
  write({ "shop/announced.txt": "1\n", "shop/announced-and-gone.txt": "1\n" });
  // Announces the files without their content. One of them is then deleted, so the index names a
  // file that exists nowhere.
  git("shop", "add", "--intent-to-add", "announced.txt", "announced-and-gone.txt");
  for (const name of ["announced-and-gone.txt", "folder-to-file"])
    rmSync(join(root, "shop", name), { recursive: true });
  write({ "shop/folder-to-file": "2\n" });
  // Git's status passes over both `.env` changes because of the flags set above. Only comparing
  // the files shows whether they arrived.
  write({ "shop/a.env": "mine\n", "shop/b.env": "mine\n", "shop/both.txt": "2\n" });
}

/** Every file and link outside of git's own folders. */
function readTree(folder: string): Record<string, string> {
  // Links count as files here, even those to folders, and aren't followed. Empty folders don't
  // appear in the result.
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => !entry.isDirectory());
  return Object.fromEntries(
    entries.flatMap((entry) => {
      const path = join(entry.parentPath, entry.name);
      const relPath = path.slice(folder.length);
      // The names keep their leading slash, so the pattern also matches at the top. It covers
      // `.git` as a folder and as the file that submodules and linked worktrees have, but not
      // `.gitmodules`.
      if (/\/\.git(?:\/|$)/.test(relPath)) return [];
      if (entry.isSymbolicLink()) return [[relPath, `link to ${readlinkSync(path)}`]];
      // Puts the permissions before the content, as in "644 2" for a plain file, so a lost mode
      // fails the comparison. Latin-1 keeps every byte distinct.
      return [[relPath, `${(statSync(path).mode & 0o777).toString(8)} ${readFileSync(path, "latin1")}`]];
    }),
  );
}
