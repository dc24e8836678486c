/*
 * Checks what of a submodule's history, refs and settings ends up in the copy that
 * copyRepositoryGitMetadata makes, and what stays behind. Each test shapes the outer repository
 * "shop" and its submodule with plain git, runs copy, and then looks at the result under
 * payload/modules. Reachability decides most cases: commits named by refs, by stashes or by the
 * outer repository are expected there, and commits that only a reflog names aren't. Tests that
 * copy twice often remove payload in between, so that the second result can't contain leftovers
 * from the first.
 */
import { chmodSync, cpSync, existsSync, lstatSync, mkdirSync, renameSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { copyRepositoryGitMetadata } from "./copy-git-metadata.ts";
import type { LeftOut } from "./read-stashes.ts";

/** A repository with the submodule "libs/a", and what a machine gets of that. */
function createProjectWithSubmodule(...options: string[]) {
  const project = createTestProject();
  const { createRepo, git, root } = project;
  createRepo("library", { "a.txt": "1\n" });
  createRepo("shop");
  const add = ["submodule", "--quiet", "add", ...options, `file://${root}/library`, "libs/a"];
  git("shop", "-c", "protocol.file.allow=always", ...add);
  const copied = "payload/modules/libs/a";
  return {
    ...project,
    copied,
    copy: (leftOut: LeftOut = null) => {
      // The hashes are read anew at each copy, so stashes that a test makes later count. Without a
      // stash, git prints an empty text, which the filter turns into an empty list.
      const stashes = git("shop", "stash", "list", "--format=%H").split("\n").filter(Boolean);
      return copyRepositoryGitMetadata({
        ...{ leftOut, metadataRoot: join(root, "payload") },
        ...{ repoRoot: join(root, "shop"), stashes: leftOut === "uncommitted" ? [] : stashes },
      });
    },
    /** Runs git in the copy, as a machine has it. */
    ask: (...args: string[]) => git(copied, `--git-dir=${root}/${copied}`, `--work-tree=${root}/${copied}`, ...args),
  };
}

test("a submodule travels with everything that its refs and stashes reach, but without what was undone", async () => {
  // With --reference, the submodule borrows the library's objects instead of storing them.
  // Deleting the library after the copy thus shows whether the copy is complete.
  const { ask, copy, git, root, write } = createProjectWithSubmodule("--reference", "../library");
  const sub = "shop/libs/a";
  git(sub, "commit", "--quiet", "--allow-empty", "--message=Mistake");
  const mistake = git(sub, "rev-parse", "HEAD").trim();
  git(sub, "reset", "--quiet", "--hard", "HEAD^");
  for (const content of ["2\n", "3\n"]) {
    write({ [`${sub}/a.txt`]: content });
    // refs/stash names only the latest stash, the one with 3. The earlier one hangs on the reflog
    // of that ref, so the copy needs this log for stash@{1} to work.
    git(sub, "stash", "--quiet");
  }
  write({ [`${sub}/key.pem`]: "secret\n" });
  git(sub, "add", "key.pem");
  // Reads the blob's id while the index still has the file. After the removal, the blob lies in
  // the object store and nothing names it.
  const key = git(sub, "rev-parse", ":key.pem").trim();
  git(sub, "rm", "--quiet", "--cached", "key.pem");
  git(sub, "config", "core.ignorecase", "true");

  await copy();
  rmSync(join(root, "library"), { recursive: true });
  expect(ask("fsck", "--full", "--no-dangling", "--no-reflogs")).toBe("");
  expect(ask("show", "stash@{1}:a.txt")).toBe("2\n");
  expect(ask("ls-files")).toBe("a.txt\n");
  for (const id of [key, mistake]) expect(() => ask("cat-file", "-t", id)).toThrow();
  expect(ask("config", "--list")).not.toContain("ignorecase");
});

test("a submodule that is a partial clone stays a partial clone", async () => {
  const { ask, copy, git, root } = createProjectWithSubmodule();
  git("library", "config", "uploadpack.allowFilter", "true");
  git("library", "commit", "--quiet", "--allow-empty", "--message=Second");
  rmSync(join(root, "shop/.git/modules"), { recursive: true });
  rmSync(join(root, "shop/libs/a"), { recursive: true });
  // This clone keeps its git directory in libs/a/.git, not under shop/.git/modules. The copy still
  // has to lie at payload/modules/libs/a, where ask looks.
  git(".", "clone", "--quiet", "--filter=tree:0", `file://${root}/library`, "shop/libs/a");
  await copy();
  expect(ask("log", "--format=%s")).toBe("Second\nStart\n");
  expect(ask("show", "HEAD:a.txt")).toBe("1\n");
});

test("a submodule's stashes with a left-out file don't travel, even if the submodule's folder is gone", async () => {
  const { ask, copy, git, root, write } = createProjectWithSubmodule();
  write({ "shop/libs/a/.env": "secret\n" });
  git("shop/libs/a", "stash", "--quiet", "--all");
  // Moves refs/stash to packed-refs, so leaving the stash out takes more than deleting a loose
  // file.
  git("shop/libs/a", "pack-refs", "--all");
  // Paths count from the outer repository. ".env" would be a file of shop itself, so the stash
  // travels; "libs/a/.env" below matches it, and the result then names the submodule whose stashes
  // stayed behind.
  expect(await copy((path) => path === ".env")).toEqual([]);
  expect(ask("stash", "list")).toContain("stash@{0}");
  rmSync(join(root, "payload"), { recursive: true });
  rmSync(join(root, "shop/libs/a"), { recursive: true });
  expect(await copy((path) => path === "libs/a/.env")).toEqual(["libs/a"]);
  expect(ask("stash", "list")).toBe("");
  expect(ask("rev-list", "--all", "--reflog", "--count")).toBe("1\n");
  expect(ask("fsck", "--full")).toBe("");
});

test("commits that only a submodule's reflogs name don't travel, unless the outer repo records them", async () => {
  const { ask, copy, git, root, write } = createProjectWithSubmodule();
  const sub = "shop/libs/a";
  const commit = (name: string) => {
    write({ [`${sub}/${name}`]: name });
    git(sub, "add", name);
    git(sub, "commit", "--quiet", `--message=${name}`);
    return git(sub, "rev-parse", "HEAD").trim();
  };
  git(sub, "switch", "--quiet", "--detach");
  const recorded = commit("b.txt");
  git("shop", "commit", "--quiet", "--all", "--message=Second");
  // Follows b.txt on the detached HEAD, but the outer repository commits again only after the
  // reset to main. So no outer commit names this one, while the one before is recorded in
  // "Second".
  const mistake = commit("key.pem");
  git(sub, "reset", "--quiet", "--hard", "main");
  git("shop", "commit", "--quiet", "--all", "--message=Third");
  for (const content of ["2\n", "3\n"]) {
    write({ [`${sub}/a.txt`]: content });
    git(sub, "stash", "--quiet");
  }
  // This makes git's comparisons skip the submodule. The search for recorded commits mustn't be
  // misled by it.
  git("shop", "config", "--file=.gitmodules", "submodule.libs/a.ignore", "all");
  await copy();
  rmSync(join(root, "library"), { recursive: true });
  expect(ask("show", `${recorded}:b.txt`, "stash@{1}:a.txt")).toBe("b.txt2\n");
  expect(() => ask("cat-file", "-t", mistake)).toThrow();
  rmSync(join(root, "payload"), { recursive: true });
  expect(await copy("uncommitted")).toEqual(["libs/a"]);
  expect(ask("stash", "list")).toBe("");
});

test.each([
  ["moved", ["mv", "libs/a", "b"], "shop/libs/a"],
  ["deinitialised", ["submodule", "--quiet", "deinit", "--force", "libs/a"], "shop/libs/a"],
  ["inside of another", ["status"], "shop/libs/a/deep"],
])("copies submodule commits that another branch of the outer repo records: %s", async (_how, step, asked) => {
  const { copied, copy, git, root } = createProjectWithSubmodule();
  const allow = ["-c", "protocol.file.allow=always"];
  // Innermost first: an outer commit records the commit that its submodule has at that moment.
  const folders = ["shop/libs/a/deep", "shop/libs/a", "shop"];
  const commit = (folder: string) => git(folder, "commit", "--quiet", "--all", "--allow-empty", "--message=Work");
  git("shop/libs/a", ...allow, "submodule", "--quiet", "add", `file://${root}/library`, "deep");
  folders.forEach(commit);
  for (const folder of folders) git(folder, "switch", "--quiet", "--detach");
  folders.forEach(commit);
  git("shop", "branch", "other");
  const id = git(asked, "rev-parse", "HEAD").trim();
  git("shop", "switch", "--quiet", "main");
  // Puts the submodules back to what main records. Their second commits are on no branch of their
  // own, so only the outer branch "other" still leads to them.
  git("shop", ...allow, "submodule", "--quiet", "update", "--recursive");
  git("shop", ...step);
  await copy();
  // For the nested case, shop/libs/a/deep becomes payload/modules/libs/a/modules/deep, since a
  // submodule's git directory holds those of its own submodules.
  const gitDir = asked.replace("shop/libs/a", copied).replace("/deep", "/modules/deep");
  expect(git(gitDir, "--git-dir=.", "--work-tree=.", "cat-file", "-t", id)).toBe("commit\n");
});

test("copies submodule commits that only a stash, the index or a former path of the outer repo records", async () => {
  const { ask, copy, git, root, write } = createProjectWithSubmodule();
  git("shop", "commit", "--quiet", "--message=Second");
  const commitOnNoBranch = (path: string, message: string) => {
    git(path, "switch", "--quiet", "--detach");
    write({ [`${path}/key.pem`]: message });
    git(path, "add", "key.pem");
    git(path, "commit", "--quiet", `--message=${message}`);
    const id = git(path, "rev-parse", "HEAD").trim();
    // Stages the new commit before the submodule goes back to main. The switch leaves the outer
    // index alone, so it goes on naming a commit that is on no branch.
    git("shop", "add", "--all");
    git(path, "switch", "--quiet", "main");
    return id;
  };
  git("shop", "mv", "libs/a", "b");
  const moved = commitOnNoBranch("shop/b", "Moved");
  git("shop", "commit", "--quiet", "--message=Move");
  git("shop", "mv", "b", "c");
  git("shop", "commit", "--quiet", "--all", "--message=Move again");
  const stashed = commitOnNoBranch("shop/c", "Stashed");
  // Git doesn't count a submodule's new commit as something to stash. The changed README makes it
  // create the stash, which then saves the staged commit as well.
  write({ "shop/README.md": "Bye\n" });
  git("shop", "stash", "--quiet");
  const staged = commitOnNoBranch("shop/c", "Staged");
  const find = (id: string) => ask("cat-file", "--batch-all-objects", "--batch-check").includes(id);
  await copy((path) => path === "key.pem");
  expect([moved, stashed, staged].map(find)).toEqual([true, true, true]);
  // Both ways of leaving things out drop the stash and the index entry. The moved commit stays,
  // because a commit of the outer repository records it, under the path b.
  for (const leftOut of ["uncommitted", (path: string) => path === "c/key.pem"] as const) {
    rmSync(join(root, "payload"), { recursive: true });
    await copy(leftOut);
    expect([moved, stashed, staged].map(find)).toEqual([true, false, false]);
  }
});

test("copies a submodule commit that only a merge records, even among many merges of a large folder", async () => {
  const { ask, copy, createLargeFolder, createTree, git } = createProjectWithSubmodule();
  git("shop", "config", "--file=.gitmodules", "submodule.old.path", "old");
  git("shop", "commit", "--quiet", "--all", "--message=Second");
  const main = git("shop", "rev-parse", "HEAD").trim();
  git("shop/libs/a", "commit", "--quiet", "--allow-empty", "--message=Merged");
  const merged = git("shop/libs/a", "rev-parse", "HEAD").trim();
  git("shop/libs/a", "reset", "--quiet", "--hard", "HEAD^");

  const entries = [...git("shop", "ls-tree", "HEAD").trim().split("\n"), `${createLargeFolder("shop")}\told`];
  const merge = (tree: string, ...parents: string[]) =>
    git("shop", "commit-tree", "-m", "Merge", ...parents.flatMap((parent) => ["-p", parent]), tree).trim();
  const tree = createTree("shop", entries);
  let last = merge(tree, main);
  // Makes 25 merges with the same tree, each joining the last one with main, which lacks the large
  // folder. Comparing each merge with both parents would thus bring up that folder again and
  // again.
  for (const _merge of Array(25)) last = merge(tree, last, main);
  const libs = createTree("shop", [`160000 commit ${merged}\ta`]);
  const tip = createTree("shop", [
    ...entries.filter((entry) => !entry.endsWith("\tlibs")),
    `040000 tree ${libs}\tlibs`,
  ]);
  // The last merge alone records the submodule's undone commit, and neither parent has it. Git's
  // log shows no changes for a merge unless asked to, so a plain search would pass over it.
  git("shop", "branch", "other", merge(tip, last, main));
  await copy();
  expect(ask("cat-file", "-t", merged)).toBe("commit\n");
});

test("a submodule travels even if its project is a partial clone that lacks the trees of earlier commits", async () => {
  const { ask, copy, git, root } = createProjectWithSubmodule();
  git("shop", "commit", "--quiet", "--message=Second");
  git("shop", "config", "uploadpack.allowFilter", "true");
  renameSync(join(root, "shop"), join(root, "origin"));
  git(".", "clone", "--quiet", "--filter=tree:0", `file://${root}/origin`, "shop");
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "update", "--init");
  git("shop/libs/a", "commit", "--quiet", "--allow-empty", "--message=Mistake");
  git("shop/libs/a", "reset", "--quiet", "--hard", "HEAD^");
  await copy();
  expect(ask("log", "--format=%s")).toBe("Start\n");
});

test("a submodule inside of a deleted one doesn't make the bundle fail", async () => {
  const { copied, copy, git, root } = createProjectWithSubmodule();
  const add = ["submodule", "--quiet", "add", `file://${root}/library`, "deep"];
  git("shop/libs/a", "-c", "protocol.file.allow=always", ...add);
  git("shop/libs/a/deep", "commit", "--quiet", "--allow-empty", "--message=Mistake");
  git("shop/libs/a/deep", "reset", "--quiet", "--hard", "HEAD^");
  // Deletes the working folders only. The git directories of both submodules remain in
  // shop/.git/modules/libs/a, the inner one under modules/deep.
  rmSync(join(root, "shop/libs"), { recursive: true });
  await copy();
  expect(existsSync(join(root, copied, "modules/deep/HEAD"))).toBe(true);
});

test.each(["loose", "packed", "tabled"])("leaves out refs of tools' snapshots, and their reflogs: %s", async (kind) => {
  const { ask, copied, copy, git, root, write } = createProjectWithSubmodule();
  const sub = "shop/libs/a";
  // In packed-refs, an annotated tag takes a second line that names its commit. Both lines have to
  // survive when the refs around them go.
  git(sub, "tag", "--annotate", "--message=First", "v1");
  write({ [`${sub}/key.pem`]: "secret\n" });
  git(sub, "stash", "--quiet", "--include-untracked");
  // Once the stash is dropped, refs/wip/main and its log are all that lead to the commit with the
  // key, much like a snapshot that a tool keeps.
  git(sub, "update-ref", "--create-reflog", "refs/wip/main", "stash");
  git(sub, "stash", "drop", "--quiet");
  git(sub, "symbolic-ref", "refs/wip/now", "refs/heads/main");
  if (kind === "packed") git(sub, "pack-refs", "--all");
  if (kind === "tabled") write({ "shop/.git/modules/libs/a/reftable/tables.list": "" });
  await copy();
  const names = ["refs/heads/main", "refs/remotes/origin/HEAD", "refs/remotes/origin/main", "refs/tags/v1"];
  expect(ask("for-each-ref", "--format=%(refname)").trim().split("\n")).toEqual(names);
  expect(ask("rev-list", "--all", "--reflog", "--count")).toBe("1\n");
  // Lists objects whether or not something names them. One commit and one tag mean that the
  // snapshot's commits didn't travel even as unnamed objects.
  expect(
    ask("cat-file", "--batch-all-objects", "--batch-check")
      .match(/commit|tag/g)
      ?.sort(),
  ).toEqual(["commit", "tag"]);
  expect(ask("fsck", "--full")).toBe("");
  expect(existsSync(join(root, copied, "logs/refs/wip/main"))).toBe(false);
});

test("copying a submodule runs none of its hooks, and follows no link to others' settings or history", async () => {
  const { copied, copy, createRepo, git, root, write } = createProjectWithSubmodule();
  const gitDir = "shop/.git/modules/libs/a";
  for (const event of ["post-index-change", "reference-transaction"]) {
    git("shop/libs/a", "config", `hook.${event}.event`, event);
    git("shop/libs/a", "config", `hook.${event}.command`, `touch ${root}/ran #`);
    write({ [`${gitDir}/hooks/${event}`]: `#!/bin/sh\ntouch ${root}/ran\n` });
    chmodSync(join(root, gitDir, "hooks", event), 0o755);
  }
  await copy();
  expect(existsSync(join(root, "ran"))).toBe(false);

  renameSync(join(root, gitDir, "config"), join(root, "settings"));
  symlinkSync(join(root, "settings"), join(root, gitDir, "config"));
  await copy();
  expect(lstatSync(join(root, copied, "config")).isFile()).toBe(true);

  createRepo("private", { key: "secret" });
  write({ [`${gitDir}/objects/info/alternates`]: `${root}/private/.git/objects\n` });
  git(gitDir, "config", "--file", "config", "extensions.refStorage", `files://${root}/private/.git`);
  await expect(copy()).rejects.toThrow("extensions.refstorage");
  const link = join(root, gitDir, "refs/heads/theirs");
  // The link leads to a ref of another repository. Following it would give the copy a ref into the
  // history of "private".
  symlinkSync(join(root, "private/.git/refs/heads/main"), link);
  await expect(copy()).rejects.toThrow(link);
});

test("a former submodule whose commits are damaged doesn't make the bundle fail, but a present one does", async () => {
  const { ask, copy, root } = createProjectWithSubmodule();
  const modules = join(root, "shop/.git/modules");
  cpSync(join(modules, "libs"), join(modules, "former"), { recursive: true });
  // Without its objects, the former submodule can't be read. No path of shop uses it, so the copy
  // passes over it, whereas the same damage to libs/a below has to fail.
  rmSync(join(modules, "former/a/objects"), { recursive: true });
  mkdirSync(join(modules, "former/a/objects"));
  await copy();
  expect(existsSync(join(root, "payload/modules/former/a"))).toBe(false);
  expect(ask("ls-files")).toBe("a.txt\n");

  rmSync(join(root, "payload"), { recursive: true });
  rmSync(join(modules, "libs/a/objects"), { recursive: true });
  mkdirSync(join(modules, "libs/a/objects"));
  await expect(copy()).rejects.toThrow("bad object");
});
