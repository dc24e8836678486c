/*
 * Stages small projects made of real git repositories and checks what ends up in the bundle, what
 * stays behind and what is refused. A test builds its project with the helpers of
 * `createTestProject`, bends a repository into some unusual state, and calls `stage`, which runs
 * `createProjectRepoPayloads` on the `shop` folder. The assertions then read the `bundle` folder
 * directly, ask git about the staged history, or look at the returned totals and lists. Several
 * tests put a file with the content "secret" in reach of the project, so a wrong path shows up as
 * a file or a missing refusal.
 */
import { execFileSync } from "node:child_process";
import { createHash, randomBytes } from "node:crypto";
import {
  existsSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { createDesktopInitUntrackedExclusionMatcher } from "@orvane/forgebay-core/init-contract/untracked-exclusions";
import { expect, test, vi } from "vitest";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { createTestProject, type TestProject } from "../testing/create-test-project.ts";
import { mountSmallDisk } from "../testing/mount-small-disk.ts";
import { createProjectRepoPayloads } from "./create-project-repo-payloads.ts";
import { directorySize } from "./directory-size.ts";

type Options = Partial<Parameters<typeof createProjectRepoPayloads>[0]>;

/**
 * Claims the layout of `shop` and stages it into `bundle`, beside `shop` in the test's root. The
 * old `bundle` is removed first, so that a test can stage repeatedly without finding files of an
 * earlier run. The options are spread last and replace a default as a whole: a test that passes
 * `dirtyWorktree` has to repeat `copyLocalChanges` if it wants it.
 */
async function stage({ root }: TestProject, options: Options = {}) {
  const stagingRoot = join(root, "bundle");
  rmSync(stagingRoot, { recursive: true, force: true });
  const payloads = await createProjectRepoPayloads({
    dirtyWorktree: { copyLocalChanges: true },
    gitSigningSetup: null,
    includeUntrackedArchives: true,
    projectLayout: await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: join(root, "shop") }),
    repoSshSetup: null,
    stagingRoot,
    untrackedExclusionMatcher: null,
    ...options,
  });
  return { ...payloads, stagingRoot };
}

/**
 * Lists whatever isn't a folder, links included, by its path below `folder`. The slice drops the
 * folder's name and one slash, so `folder` must not end in a slash. Sorting makes the result
 * independent of the order in which the disk lists entries. A missing folder throws, so an
 * expected empty list also proves that the folder exists.
 */
function listFiles(folder: string): string[] {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => !entry.isDirectory());
  return files.map((entry) => join(entry.parentPath, entry.name).slice(folder.length + 1)).sort();
}

const readJson = (path: string) => JSON.parse(readFileSync(path, "utf8"));

test("each file of a project is staged once, and none that the person left out", async () => {
  const project = createTestProject();
  const { createRepo, root, write } = project;
  createRepo("shop/api", { ".gitattributes": "*.bin filter=lfs\n", "a.bin": "12345", "gone.bin": "" });
  createRepo("shop/web");
  write({
    "shop/api/.env": "artifact",
    "shop/api/._x": "\0\u0005\u0016\u0007\0\u0002\0\0",
    "shop/api/.forgebay/x": "",
    "shop/api/logs/x": "left out",
    "shop/api/new": "123",
    "shop/notes/x": "1234567",
    "shop/root.env": "artifact",
    "shop/web/.env": "another one",
  });
  // The file is still in the index, so it counts as detected, but there is nothing to copy. That
  // is why the manifest below has two detected paths and one copied, `a.bin` with its 5 bytes.
  rmSync(join(root, "shop/api/gone.bin"));
  // None of `api/renamed` and the two worktree folders exists in this project, yet only
  // `api/renamed` is expected in `leftHere.gone`: the worktree folders mustn't be reported as
  // choices whose files have disappeared.
  const excludedPaths = ["api/.claude/worktrees/", "api/.codex/worktrees/", "api/logs/", "api/renamed"];
  const { projectPayloadOwnership, projectRepos, repoPayloads, stagingRoot } = await stage(project, {
    setupArtifactProjectPaths: ["api/.env", "root.env"],
    untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher({ version: 1, excludedPaths }),
  });

  const files = listFiles(stagingRoot).filter((path) => !path.includes("git-metadata/"));
  expect(files).toEqual([
    "project-root/files/notes/x",
    "repos/api/committed.git.bundle",
    "repos/api/dirty/manifest.json",
    "repos/api/dirty/staged.patch",
    "repos/api/dirty/unstaged.patch",
    "repos/api/dirty/untracked-files/new",
    "repos/api/lfs-worktree/files/a.bin",
    "repos/api/lfs-worktree/manifest.json",
    "repos/web/committed.git.bundle",
    "repos/web/dirty/manifest.json",
    "repos/web/dirty/staged.patch",
    "repos/web/dirty/unstaged.patch",
    "repos/web/dirty/untracked-files/.env",
  ]);
  // `api/.env` counts as taken although no payload holds it, because it travels as a setup
  // artifact. `api/logs/x` was excluded and `web/x` never existed, so both must be missing from
  // the result. `has` is handed over without its object, so it has to work unbound.
  const taken = ["api/.env", "api/a.bin", "api/new", "api/logs/x", "notes/x", "web/.env", "web/x"];
  expect(taken.filter(projectPayloadOwnership.has)).toEqual([
    "api/.env",
    "api/a.bin",
    "api/new",
    "notes/x",
    "web/.env",
  ]);

  expect(projectRepos).toMatchObject([
    {
      lfsWorktreeManifestPath: "repos/api/lfs-worktree/manifest.json",
      payloadPath: "repos/api",
      relPath: "api",
      repoHead: { branch: "main", commit: expect.stringMatching(/^\w{40}$/) },
      repoSshSetup: { status: "skipped" },
    },
    { lfsWorktreeManifestPath: null, payloadPath: "repos/web" },
  ]);
  expect(readJson(join(stagingRoot, "repos/api/lfs-worktree/manifest.json"))).toMatchObject({
    detectedPathCount: 2,
    copiedPathCount: 1,
    files: [{ path: "a.bin", bundlePath: "files/a.bin", sizeBytes: 5 }],
  });
  const dirtyManifests = files
    .filter((path) => path.endsWith("dirty/manifest.json"))
    .map((path) => join(stagingRoot, path));
  // The manifests come in sorted order, `api` before `web`. The excluded paths name worktree
  // folders of `api` but none of `web`, which explains the two different selections.
  expect(dirtyManifests.map(readJson)).toMatchObject([
    { agentWorktreeSelection: "default_excluded", copyLocalChanges: true, untrackedExcludedPaths: excludedPaths },
    { agentWorktreeSelection: "explicitly_included", includeUntrackedArchives: true },
  ]);

  expect(repoPayloads.leftHere.gone).toEqual(["api/renamed"]);

  const { committedGitBytes, dirtyChangesBytes, gitMetadataBytes, lfsWorktree, untrackedArchiveBytes } = repoPayloads;
  const counted =
    committedGitBytes + dirtyChangesBytes + gitMetadataBytes + lfsWorktree.sizeBytes + untrackedArchiveBytes;
  // Files from the project's root are counted in `committedGitBytes`, and the LFS manifest in
  // `lfsWorktree.sizeBytes`. The dirty manifests are in no total, so their sizes are added here. A
  // staged file that the totals miss or count twice then breaks the equality with the folder's
  // real size.
  const uncounted = dirtyManifests.reduce((sum, path) => sum + statSync(path).size, 0);
  expect(counted + uncounted).toBe(directorySize(stagingRoot));
  expect(repoPayloads.untrackedInventoryAccumulator.toInventoryCategory().items).toMatchObject([
    { label: "web/", children: [{ path: "web/.env" }] },
    { label: "api/", children: [{ path: "api/new" }] },
  ]);
});

// Both attribute files are written after `a.bin` was committed, and neither is added to the index.
// The file must be recognised by the attributes that apply in the working folder now, not by those
// in the history.
test.each([".git/info/attributes", "art/.gitattributes"])("copies files that %s assigns to Git LFS", async (path) => {
  const project = createTestProject();
  project.createRepo("shop", { "art/a.bin": "1" });
  project.write({ [`shop/${path}`]: "*.bin filter=lfs\n" });
  const { repoPayloads } = await stage(project);
  expect(repoPayloads.lfsWorktree.copiedPathCount).toBe(1);
});

// The second column is laid over `copyLocalChanges: true`, and untracked archives are included
// only in the first case. The staged file `a` can travel only in a patch, so it needs
// `copyLocalChanges`. The untracked `b` still travels in the second case, and stays only when
// `copyUntrackedIndependently` makes the choice about untracked files count by itself.
test.each([
  ["everything", {}, ["dirty/staged.patch", "dirty/unstaged.patch", "unborn-files/b"]],
  ["no local changes", { copyLocalChanges: false }, ["unborn-files/b"]],
  ["no untracked files", { copyLocalChanges: false, copyUntrackedIndependently: true }, []],
])(
  "a repository without commits is staged as patches and files, as far as the person chose them: %s",
  async (name, dirtyWorktree, files) => {
    const project = createTestProject();
    project.write({ "shop/a": "staged", "shop/b": "untracked" });
    project.git("shop", "init", "--quiet", "--template=");
    project.git("shop", "add", "a");
    const { projectRepos, stagingRoot } = await stage(project, {
      dirtyWorktree: { copyLocalChanges: true, ...dirtyWorktree },
      includeUntrackedArchives: name === "everything",
    });
    expect(projectRepos[0]).toMatchObject({ payloadPath: "repo", repoHead: { commit: null } });
    const staged = listFiles(join(stagingRoot, "repo")).filter((path) => !path.startsWith("git-metadata/"));
    expect(staged.filter((path) => path !== "dirty/manifest.json")).toEqual(files);
  },
);

// In both cases the two paths have the same length, 6 characters for `aa/key` and `../key`, 9 for
// the others, because one is written over the other in place. Seen from its repository, the second
// path leads to the `key` file in the test's root.
test.each([
  ["the project", "shop", "aa/key", "../key"],
  ["a submodule", "shop/sub", "aa/bb/key", "../../key"],
])(
  "a file outside the repository doesn't travel, even if the index of %s names it",
  async (_name, folder, path, other) => {
    const project = createTestProject();
    const { createRepo, git, root, write } = project;
    createRepo("shop", { ".gitmodules": '[submodule "sub"]\n\tpath = sub\n' });
    createRepo("shop/sub");
    git("shop", "add", "sub");
    write({ [`${folder}/${path}`]: "known", key: "secret" });
    git(folder, "add", path);
    // Git itself would refuse this path, but a project from an archive can come with such an index.
    const indexPath = join(root, folder, ".git/index");
    // An index ends in a SHA-1 checksum of 20 bytes. It is cut off, the path is overwritten, and a
    // new checksum is appended, as git would otherwise reject the file as corrupt. The equal
    // length keeps the entry's recorded name length and its padding valid.
    const index = readFileSync(indexPath).subarray(0, -20);
    index.write(other, index.indexOf(path));
    writeFileSync(indexPath, Buffer.concat([index, createHash("sha1").update(index).digest()]));
    // The message names the path from the project's root, so the submodule's path comes with the
    // prefix `sub/`.
    await expect(stage(project)).rejects.toThrow(
      `"${folder === "shop" ? "" : "sub/"}${other}", which is no place in it`,
    );
  },
);

test("no file behind a submodule's links travels, whatever its index and settings say", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("shop", { ".gitmodules": '[submodule "sub"]\n\tpath = sub\n' });
  createRepo("shop/sub");
  git("shop", "add", "sub");
  write({ "shop/sub/link/key": "known", "keys/key": "secret" });
  git("shop/sub", "add", "link/key");
  // Git now trusts its index for `link/key` and doesn't notice that the folder above it becomes a
  // link. Followed blindly, the tracked path would lead to `keys/key`.
  git("shop/sub", "update-index", "--assume-unchanged", "link/key");
  rmSync(join(root, "shop/sub/link"), { recursive: true });
  symlinkSync(join(root, "keys"), join(root, "shop/sub/link"));
  // This prepares a second way in. With `core.worktree` set to `elsewhere`, git would list
  // `other/key` there as a new file, and that same path inside `shop/sub` leads through a link to
  // `keys/key`. The `.gitignore` hides the submodule's own new files, so that anything listed
  // would come from the wrong folder.
  write({ "shop/sub/.gitignore": "*\n", "elsewhere/other/key": "known" });
  symlinkSync(join(root, "keys"), join(root, "shop/sub/other"));
  git("shop/sub", "config", "core.worktree", join(root, "elsewhere"));
  const { stagingRoot } = await stage(project);
  expect(listFiles(join(stagingRoot, "repo/dirty/untracked-files"))).toEqual([]);
});

test("a stash that holds a large project's dependencies travels", async () => {
  const project = createTestProject();
  const { createLargeFolder, createRepo, git, root, write } = project;
  createRepo("shop");
  const newFiles = git("shop", "commit-tree", "-m", "New", createLargeFolder("shop").split(" ")[2]!).trim();
  write({ "shop/README.md": "Bye\n" });
  // A stash with untracked files is a commit with three parents: the commit it was made on, one
  // for the index, and one that holds the untracked files. It is put together by hand here, with
  // the large folder's tree behind the third parent.
  const parents = ["HEAD", git("shop", "stash", "create").trim(), newFiles].flatMap((commit) => ["-p", commit]);
  git("shop", "stash", "store", git("shop", "commit-tree", "-m", "All", ...parents, "HEAD^{tree}").trim());
  // `paths` isn't empty, so there is something to look for, but `has` matches nothing. The stash
  // must therefore travel, however many files a search has to go through.
  const { repoPayloads } = await stage(project, { leftOut: { paths: [join(root, "shop/.env")], has: () => false } });
  expect(repoPayloads.leftHere.stashes).toEqual([]);
});

test("a stash brings along the commits on which it was made, so it stays here if they hold a left-out file", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("origin");
  git("origin", "config", "uploadpack.allowFilter", "true");
  git("origin", "switch", "--quiet", "--create", "topic");
  // Two commits on `topic` make `origin/topic~2` the repository's first commit, from which the
  // tests below start `main`.
  for (const content of ["1\n", "2\n"]) {
    write({ "origin/docs/a.txt": content });
    git("origin", "add", "docs");
    git("origin", "commit", "--quiet", "--message=Topic");
  }
  const stashOn = (folder: string, branch: string) => {
    git(folder, "switch", "--quiet", branch);
    write({ [`${folder}/README.md`]: "Bye\n" });
    git(folder, "stash", "--quiet");
  };
  // Stages with the given names left out, and returns the repositories whose stashes stay here.
  // `docs/` is always excluded as an untracked path too. The commits below the first stash contain
  // `docs/a.txt`, and that stash is still expected to travel, so such an exclusion alone doesn't
  // hold back a stash.
  const stageWithout = async (...names: string[]) => {
    const { repoPayloads } = await stage(project, {
      leftOut: { paths: [join(root, "shop/.env")], has: (path) => names.some((name) => path.endsWith(name)) },
      untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher({ version: 1, excludedPaths: ["docs/"] }),
    });
    return repoPayloads.leftHere.stashes;
  };

  // A stash on a branch that was merged and deleted.
  git(".", "clone", "--quiet", "origin", "shop");
  stashOn("shop", "topic");
  git("shop", "switch", "--quiet", "--create", "main", "origin/topic~2");
  // The squash puts the end state of `topic` into a single commit on `main`. Once the branch and
  // the remote are gone, only the stash still leads to the commit in which `docs/a.txt` was "1".
  git("shop", "merge", "--quiet", "--squash", "topic");
  git("shop", "commit", "--quiet", "--message=Merge");
  git("shop", "branch", "--quiet", "-D", "topic");
  git("shop", "remote", "remove", "origin");
  expect(await stageWithout(".env")).toEqual([]);

  write({ "shop/.env": "secret\n" });
  git("shop", "add", ".env");
  git("shop", "commit", "--quiet", "--message=Mistake");
  stashOn("shop", "main");
  // The amended commit no longer has `.env`, so the commit that has it can be reached only through
  // the new stash. The amendment leaves nothing changed against the parent, which git refuses
  // without `--allow-empty`.
  git("shop", "rm", "--quiet", "--cached", ".env");
  git("shop", "commit", "--quiet", "--amend", "--allow-empty", "--message=Amended");
  expect(await stageWithout(".env")).toEqual(["shop"]);
  expect(await stageWithout("other")).toEqual([]);

  // A stash on a first commit that was amended since. HEAD has the same .env as the stash, but another README.md.
  rmSync(join(root, "shop"), { recursive: true });
  createRepo("shop", { "README.md": "Hello\n", ".env": "sample\n" });
  stashOn("shop", "main");
  git("shop", "commit", "--quiet", "--amend", "--message=Amended");
  expect(await stageWithout(".env")).toEqual([]);
  expect(await stageWithout("README.md")).toEqual(["shop"]);

  // If a partial clone lacks the trees of earlier commits, the stash can't be searched, and stays here.
  rmSync(join(root, "shop"), { recursive: true });
  git(".", "clone", "--quiet", "--filter=tree:0", `file://${root}/origin`, "shop");
  stashOn("shop", "topic");
  git("shop", "switch", "--quiet", "--create", "main", "origin/topic~2");
  git("shop", "branch", "--quiet", "-D", "topic");
  // `refs/remotes/origin/HEAD` is a symbolic reference, and `--no-deref` deletes it instead of the
  // branch to which it points. Afterwards the commits of `topic` hang on the stash alone, and the
  // clone with `tree:0` never received the trees of the earlier ones.
  for (const name of ["topic", "HEAD"]) git("shop", "update-ref", "--no-deref", "-d", `refs/remotes/origin/${name}`);
  expect(await stageWithout(".env")).toEqual(["shop"]);
});

test("a stash that has expired from the reflog doesn't travel", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("shop", { ".gitmodules": '[submodule "sub"]\n\tpath = sub\n' });
  createRepo("shop/sub");
  git("shop", "add", "sub");
  git("shop", "commit", "--quiet", "--message=Second");
  // Expiring the reflog empties the list of stashes, but `refs/stash` remains and still names the
  // last one. Whoever copies all references would take it along, with the `.env` inside. The
  // submodule is checked as well, because its history travels as git metadata and not as a bundle.
  for (const folder of ["shop/sub", "shop"]) {
    write({ [`${folder}/.env`]: "secret" });
    git(folder, "stash", "--quiet", "--include-untracked");
    // People do this to get rid of what git has kept.
    git(folder, "reflog", "expire", "--expire=now", "--all");
  }
  const leftOut = { paths: [join(root, "shop/.env")], has: (path: string) => path.endsWith(".env") };
  const { stagingRoot } = await stage(project, { leftOut });
  expect(git(".", "bundle", "list-heads", join(stagingRoot, "repo/committed.git.bundle"))).not.toContain("stash");
  expect(git(".", "ls-remote", join(stagingRoot, "repo/git-metadata/modules/sub"))).not.toContain("stash");
});

test("the plain text of an encrypted file stays here, even if git is told that the file is unchanged", async () => {
  const project = createTestProject();
  const { createRepo, git, write } = project;
  createRepo("shop", { ".gitattributes": "*.key filter=git-crypt\n", "a.txt": "1\n" });
  // The clean filter swaps letters, so the committed `a.key` differs from the plain text in the
  // working folder, as it would with real encryption.
  git("shop", "config", "filter.git-crypt.clean", "tr a-z n-za-m");
  write({ "shop/a.key": "first\n" });
  git("shop", "add", "a.key");
  git("shop", "commit", "--quiet", "--message=Second");
  git("shop", "update-index", "--assume-unchanged", "a.key", "a.txt");
  write({ "shop/a.key": "second\n", "shop/a.txt": "2\n" });
  const { stagingRoot } = await stage(project);
  const patch = readFileSync(join(stagingRoot, "repo/dirty/unstaged.patch"), "utf8");
  // The pattern picks the lines that begin with a plus or a minus, including the two header lines
  // of each file. The exact list shows both that the change to `a.txt` is found despite its flag
  // and that `a.key` has no part in the patch.
  expect(patch.match(/^[-+].*/gm)).toEqual(["--- a/a.txt", "+++ b/a.txt", "-1", "+2"]);
});

test("a file whose name isn't Unicode isn't mistaken for a link with a similar name", async () => {
  const project = createTestProject();
  const { createRepo, root, write } = project;
  createRepo("shop", { ".gitignore": "\ufffd\n" });
  write({ "shop/new/key": "harmless", "keys/key": "secret" });
  // Written as latin1, the last character becomes the single byte 0xff, which isn't valid UTF-8.
  // Decoding it gives U+FFFD, the very name of the link created next, so the listed path `key` in
  // this folder would be read from `keys`. The `.gitignore` keeps git from listing the link
  // itself.
  renameSync(join(root, "shop/new"), Buffer.from(join(root, "shop/\xff"), "latin1"));
  symlinkSync(join(root, "keys"), join(root, "shop/\ufffd"));
  await expect(stage(project)).rejects.toThrow("isn't Unicode");
});

test("a branch or an index that is a link into another repository is refused", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("shop");
  createRepo("private", { key: "secret" });
  // The path is relative to `shop/.git/objects`, so three steps up lead to the test's root. Git
  // can now read the objects of `private` from within `shop`, without which a reference to its
  // commit would be broken rather than readable.
  write({ "shop/.git/objects/info/alternates": "../../../private/.git/objects\n" });
  symlinkSync("main", join(root, "shop/.git/refs/heads/ours"));
  // A link that stays inside the repository's own references, as `ours` does, must not be refused.
  await stage(project);
  symlinkSync("../../../../private/.git/refs/heads/main", join(root, "shop/.git/refs/heads/theirs"));
  expect(git("shop", "show", "theirs:key")).toBe("secret");
  await expect(stage(project)).rejects.toThrow("refs/heads/theirs");
  rmSync(join(root, "shop/.git/refs/heads/theirs"));
  // The link `theirs` is already gone, so the last refusal can come only from the index.
  rmSync(join(root, "shop/.git/index"));
  symlinkSync(join(root, "private/.git/index"), join(root, "shop/.git/index"));
  await expect(stage(project)).rejects.toThrow("by a link: ");
});

test("a history travels despite the copies of branches that iCloud leaves, and without git's lock files", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  for (const name of ["lib", "shop"]) createRepo(name);
  // Git refuses local paths as the source of a submodule unless the file protocol is allowed, here
  // for this one command.
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
  // The names with a space or a carriage return aren't valid for references, and the files are
  // empty, so they name no commit. They are put into the project's repository, which is bundled,
  // and into the submodule's, whose references are copied as files.
  for (const gitDir of ["shop/.git", "shop/.git/modules/lib"])
    for (const name of ["refs/heads/main 2", "refs/heads/Icon\r", "refs/heads/main.lock", "logs/HEAD.lock"])
      write({ [`${gitDir}/${name}`]: "" });
  await stage(project);
  const heads = git("shop", "bundle", "list-heads", join(root, "bundle/repo/committed.git.bundle"));
  expect(heads.match(/refs.*/g)).toEqual(["refs/heads/main"]);
  expect(readdirSync(join(root, "bundle/repo/git-metadata/modules/lib/refs/heads"))).toEqual(["main"]);
  expect(listFiles(join(root, "bundle/repo")).filter((path) => path.endsWith(".lock"))).toEqual([]);
});

test.each(["loose", "packed"])(
  "branches, tags and pull requests travel, but not the references that tools keep for themselves: %s",
  async (kind) => {
    const project = createTestProject();
    const { createRepo, git, root, write } = project;
    createRepo("shop");
    git("shop", "tag", "--annotate", "--message=First", "v1");
    git("shop", "update-ref", "refs/pull/7/head", "HEAD");
    write({ "shop/.env": "KEY=secret\n" });
    git("shop", "stash", "--quiet", "--include-untracked");
    // Each of these references points to the stash, whose commits hold `.env`. Git writes no
    // reflog for such names by itself, so `--create-reflog` gives the check of the `logs` folder
    // something to find. When the stash is dropped, they are all that still leads to the secret.
    for (const name of ["checkpoints/1", "jj/keep/1", "original/refs/heads/main", "wip/main"])
      git("shop", "update-ref", "--create-reflog", `refs/${name}`, "stash");
    git("shop", "stash", "drop", "--quiet");
    if (kind === "packed") git("shop", "pack-refs", "--all");
    await stage(project);
    const heads = git("shop", "bundle", "list-heads", join(root, "bundle/repo/committed.git.bundle"));
    expect(heads.match(/refs.*/g)?.sort()).toEqual(["refs/heads/main", "refs/pull/7/head", "refs/tags/v1"]);
    const metadata = join(root, "bundle/repo/git-metadata");
    expect(listFiles(join(metadata, "logs"))).toEqual(["HEAD", "refs/heads/main"]);
    if (kind === "loose") return;
    // The line after an annotated tag names its commit.
    expect(readFileSync(join(metadata, "packed-refs"), "utf8").match(/refs.*|\n\^/g)).toEqual([
      ...["refs with: peeled fully-peeled sorted ", "refs/heads/main", "refs/pull/7/head", "refs/tags/v1", "\n^"],
    ]);
  },
);

test("a pipe in the place of a branch is refused, as git would read it for ever", async () => {
  const project = createTestProject();
  const pipe = join(project.root, "shop/.git/refs/heads/pipe");
  project.createRepo("shop");
  execFileSync("mkfifo", [pipe]);
  await expect(stage(project)).rejects.toThrow(pipe);
});

test.each([
  ["another repository", "shop", "repo/dirty/untracked-files"],
  ["a folder beside the repositories", "shop/api", "project-root/files/libs"],
])(
  "a repository inside %s brings the files that git lists there, not what it ignores",
  async (_place, repo, payload) => {
    const project = createTestProject();
    const { createRepo, git, write } = project;
    createRepo(repo);
    // In the first case the inner repositories lie directly in the repository `shop`. In the
    // second, `shop` is a plain folder, and they lie in `shop/libs` beside the repository
    // `shop/api`.
    const folder = repo === "shop" ? repo : "shop/libs";
    for (const name of ["added", "cloned"]) {
      createRepo(`${folder}/${name}`, { ".gitignore": ".env\n", "build/a.go": "" });
      write({ [`${folder}/${name}/.env`]: "secret", [`${folder}/${name}/build/b.go`]: "" });
      write({ [`${folder}/${name}/node_modules/x.js`]: "" });
      createRepo(`${folder}/${name}/inner`, { "x.go": "" });
    }
    // `added` becomes an entry in the index that names a commit, without any `.gitmodules` to
    // describe it, while `cloned` stays untracked.
    if (repo === "shop") git("shop", "add", "added");
    // People are shown the files of "added", so its node_modules is left out only if they choose so.
    const excludedPaths = ["added/node_modules/"];
    const { stagingRoot } = await stage(project, {
      untrackedExclusionMatcher: createDesktopInitUntrackedExclusionMatcher({ version: 1, excludedPaths }),
    });
    // `.env` is missing because the inner `.gitignore` names it. `build/b.go` is new and not
    // ignored, so it travels like the tracked files, and `inner` contributes its files though it
    // is a repository of its own.
    const files = [".gitignore", "build/a.go", "build/b.go", "inner/x.go"];
    expect(listFiles(join(stagingRoot, payload))).toEqual(
      ["added", "cloned"].flatMap((name) => files.map((file) => `${name}/${file}`)),
    );
  },
);

test("a partial clone fetches what it lacks, unless its own settings name a program, a proxy or the like", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("origin", { a: "1" });
  write({ "origin/a": "2" });
  git("origin", "commit", "--quiet", "--all", "--message=Second");
  git("origin", "config", "uploadpack.allowFilter", "true");
  git(".", "clone", "--quiet", "--filter=blob:none", `file://${root}/origin`, "shop");
  // Git reads settings of the `--worktree` scope from a separate file once this extension is on.
  // Both files have to be looked at before anything is fetched.
  git("shop", "config", "extensions.worktreeConfig", "true");
  for (const scope of ["--local", "--worktree"]) {
    // If git ran this command, it would leave the file `ran` behind, so the check below shows that
    // the refusal comes before the fetch and not after it.
    git("shop", "config", scope, "remote.origin.uploadpack", `touch ${root}/ran; git-upload-pack`);
    await expect(stage(project)).rejects.toThrow("fetch");
    expect(existsSync(join(root, "ran"))).toBe(false);
    git("shop", "config", scope, "--unset", "remote.origin.uploadpack");
  }
  for (const setting of ["http.https://github.com.proxy", "http.cookieFile", "gc.recentObjectsHook"]) {
    git("shop", "config", setting, "anything");
    await expect(stage(project)).rejects.toThrow("fetch");
    git("shop", "config", "--unset", setting);
  }

  const { stagingRoot } = await stage(project);
  git(".", "clone", "--quiet", join(stagingRoot, "repo/committed.git.bundle"), "copy");
  // The clone got only the content it had to check out, which is "2". Finding "1" in the copy
  // proves that staging fetched the older content and put it into the bundle.
  expect(git("copy", "show", "HEAD^:a")).toBe("1");
});

test("new files that the payloads leave out can still travel in chosen folders, also in submodules", async () => {
  const project = createTestProject();
  const { createRepo, git, root, write } = project;
  createRepo("lib", { "data/old.csv": "" });
  createRepo("shop", { "data/old.csv": "" });
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
  git("shop", "commit", "--quiet", "--message=Second");
  // Six paths, three in `shop` and the same three in its submodule: `old` is committed and then
  // changed, `added` is only in the index, and `new` is untracked.
  const places = ["", "lib/"].flatMap((folder) => ["added", "new", "old"].map((name) => `${folder}data/${name}.csv`));
  write(Object.fromEntries(places.map((path) => [`shop/${path}`, "1"])));
  for (const folder of ["shop", "shop/lib"]) git(folder, "add", "data/added.csv");
  // Without local changes only the `old` files count as taken, since the history has them. The
  // other four must stay unclaimed, or a later payload for a chosen folder would skip files that
  // nothing has copied.
  for (const [copyLocalChanges, taken] of [
    [false, places.filter((path) => path.includes("old"))],
    [true, places],
  ] as const) {
    const { projectPayloadOwnership } = await stage(project, {
      dirtyWorktree: { copyLocalChanges, copyUntrackedIndependently: true },
      includeUntrackedArchives: copyLocalChanges,
    });
    expect(places.filter(projectPayloadOwnership.has)).toEqual(taken);
  }
});

test("a change travels even if it is in a file that the sparse checkout leaves out", async () => {
  const project = createTestProject();
  const { createRepo, git, write } = project;
  createRepo("shop", { ".gitattributes": "*.txt text\n", "art/a.txt": "1\n" });
  // These patterns remove `art/a.txt` from the working folder and mark its entry so that git
  // doesn't expect it there. The next line writes the file back with a change that git could
  // overlook because of that mark.
  git("shop", "sparse-checkout", "set", "--no-cone", "/*", "!/art/");
  write({ "shop/art/a.txt": "2\n" });
  const { stagingRoot } = await stage(project);
  expect(readFileSync(join(stagingRoot, "repo/dirty/unstaged.patch"), "utf8")).toContain("+2");
});

test("changes of large files need no room in the temporary folder, which may lie in memory", async ({ skip }) => {
  const project = createTestProject();
  // The 500,000 random bytes become a million hex characters. Emptying the file puts all of them
  // into the patch as deleted text, which is meant to be too much for the small disk.
  project.createRepo("shop", { data: randomBytes(500_000).toString("hex") });
  project.write({ "shop/data": "" });
  mountSmallDisk(join(project.root, "temporary"), skip);
  vi.stubEnv("TMPDIR", join(project.root, "temporary"));
  // The variable is restored even if staging fails, so that later tests don't work in the small
  // folder.
  const { stagingRoot } = await stage(project).finally(() => vi.unstubAllEnvs());
  const dirty = join(stagingRoot, "repo/dirty");
  // The exact list also shows that no intermediate file is left beside the patches.
  expect(readdirSync(dirty)).toEqual(["manifest.json", "staged.patch", "unstaged.patch", "untracked-files"]);
  expect(readFileSync(join(dirty, "unstaged.patch"), "utf8")).toContain("--- a/data");
});
