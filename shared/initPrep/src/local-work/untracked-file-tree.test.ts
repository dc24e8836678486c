/*
 * Runs the untracked tree and the paged listing of a single folder against real git repositories
 * on disk. Each test makes its own project, writes files, brings git into the state in question
 * and compares paths, reasons, counts and default exclusions. The two listings are checked
 * together because a folder that the tree shows closed or cut short is read through the other one.
 */
import { mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { enumerateUntrackedFileTree } from "./untracked-file-tree.ts";
import { enumerateUntrackedTreeChildren } from "./untracked-tree-children.ts";
import type { UntrackedTreeNode } from "./untracked-tree-node.ts";

/**
 * These are expected among the default exclusions of each repository, whether or not the folders
 * exist.
 */
const AGENT_FOLDERS = [".claude/worktrees/", ".codex/worktrees/"];

/**
 * Makes one repository for each path; "." makes the project's root itself a repository.
 */
function createProject(...relPaths: string[]) {
  const project = createTestProject();
  for (const relPath of relPaths) project.createRepo(relPath);
  const repos = relPaths.map((relPath) => ({ relPath, repoRoot: join(project.root, relPath) }));
  // The cast hides that each repository has just two fields. If the listing comes to read another
  // one, it gets undefined here without a type error.
  return { ...project, projectLayout: { repos } as Parameters<typeof enumerateUntrackedFileTree>[0]["projectLayout"] };
}

/**
 * Puts each folder before its content, at all depths.
 */
function flatten(nodes: readonly UntrackedTreeNode[]): UntrackedTreeNode[] {
  return nodes.flatMap((node) => [node, ...flatten(node.children)]);
}

test("the tree shows what travels, and why the rest is left out", async () => {
  const { root, createRepo, git, projectLayout, write } = createProject(".");
  // The brackets test escaping: as a pattern, `l[i]b` matches `lib` but not itself. The committed
  // `kept.js` files make their `dist` folders count as source, so `l[i]b/dist` is shown open while
  // the `dist` at the root is closed.
  write({
    "l[i]b/dist/kept.js": "",
    "[ab]*/dist/kept.js": "",
    "forced/out/kept.js": "",
    ".gitignore": "ignored/\nout/\n",
  });
  // Without `--force`, git would pass over `forced/out/kept.js`, since `out/` is ignored.
  git(".", "add", "--all", "--force");
  git(".", "commit", "--quiet", "--message=More");
  // Three of these must not appear in the tree: `forced/out/secret` and
  // `ignored/node_modules/x.js` are ignored by git, and `.forgebay/project.json` lies in the
  // client's own folder.
  write({
    "docs/big.md": "12345",
    "docs/small.md": "1",
    "coverage/index.html": "",
    "dist/app.js": "",
    "new/package/node_modules/x.js": "",
    "l[i]b/dist/more.js": "",
    "l[i]b/dist/deep/node_modules/x.js": "",
    "forced/out/secret": "",
    "ignored/node_modules/x.js": "",
    ".claude/worktrees/one/build/x": "",
    ".forgebay/project.json": "",
  });
  // A linked worktree has a `.git` file where the nested repository has a folder, which is why
  // their reasons differ.
  git(".", "worktree", "add", "--quiet", "linked");
  createRepo("nested");
  // Git lists a symlink as a file. So `venv` counts as one file, and its exclusion has no "/" at
  // the end.
  symlinkSync("docs", join(root, "venv"));

  const tree = await enumerateUntrackedFileTree({ projectLayout });
  const nodes = flatten(tree.roots).map((node) => [
    node.path,
    node.heavyReason,
    node.autoExclude,
    node.descendantFileCount,
  ]);
  const dependencies = "Dependency, cache, or build directory";
  // The last column counts listed files only: `new` has 0, as its one file lies in a closed
  // `node_modules`. A reason alone doesn't exclude: `coverage` has one and stays included.
  expect(nodes.sort()).toEqual([
    [".claude", null, false, 0],
    [".claude/worktrees", "Disposable agent worktree", true, 0],
    ["coverage", "Build output directory", false, 1],
    ["coverage/index.html", null, false, 1],
    ["dist", dependencies, true, 0],
    ["docs", null, false, 2],
    ["docs/big.md", null, false, 1],
    ["docs/small.md", null, false, 1],
    ["l[i]b", null, false, 1],
    ["l[i]b/dist", null, false, 1],
    ["l[i]b/dist/deep", null, false, 0],
    ["l[i]b/dist/deep/node_modules", dependencies, true, 0],
    ["l[i]b/dist/more.js", null, false, 1],
    ["linked", "Git worktree", true, 0],
    ["nested", "Git repository", true, 0],
    ["new", null, false, 0],
    ["new/package", null, false, 0],
    ["new/package/node_modules", dependencies, true, 0],
    ["venv", dependencies, true, 1],
  ]);
  expect(tree.defaultExclusions.excludedPaths).toEqual([
    ...AGENT_FOLDERS,
    "dist/",
    "l[i]b/dist/deep/node_modules/",
    "linked/",
    "nested/",
    "new/package/node_modules/",
    "venv",
  ]);
  // The size is 5 + 1 bytes.
  expect(tree.roots.find(({ path }) => path === "docs")).toMatchObject({
    sizeBytes: 6,
    sizeApproximate: false,
    childrenTruncated: false,
    children: [{ label: "big.md" }, { label: "small.md" }],
  });
  // The content of a closed folder isn't listed, so its size is unknown rather than 0, and
  // `childrenTruncated` tells that there is more to read.
  expect(tree.roots.find(({ path }) => path === "dist")).toMatchObject({
    kind: "directory",
    sizeBytes: null,
    sizeApproximate: false,
    heavy: true,
    childrenTruncated: true,
    children: [],
  });
});

test("lists a long folder in part and reads it page by page, with all default exclusions", async () => {
  const { projectLayout, write } = createProject("api", "web");
  // The zeros in front make text order the same as number order.
  const names = Array.from({ length: 1200 }, (_, index) => `file${String(index).padStart(4, "0")}`);
  write(Object.fromEntries(names.map((name) => [`api/${name}`, "1"])));
  write({ "api/node_modules/x.js": "", "api/big": "12345", "web/[slug]/page.js": "1", "web/s/page.js": "1" });

  // There are 1200 + 1 + 2 = 1203 files with 1207 bytes, `node_modules` aside. At most 1201 sizes
  // are read, so two files of one byte each are missing from the sum: 1205.
  const tree = await enumerateUntrackedFileTree({ projectLayout, maxStats: 1201 });
  expect(tree).toMatchObject({ totalFileCount: 1203, totalSizeBytes: 1205, sizeApproximate: true });
  const [api] = tree.roots;
  expect(api).toMatchObject({
    path: "api",
    heavy: true,
    heavyReason: "Large directory (1,201 files)",
    childrenTruncated: true,
  });
  // The tree lists 500 children: `big` and `file0000` to `file0498`.
  expect(api?.children.map(({ label }) => label)).toEqual(["big", ...names.slice(0, 499)]);
  // api/node_modules isn't among the listed children, but is left out all the same.
  expect(tree.defaultExclusions.excludedPaths).toEqual([
    ...AGENT_FOLDERS.map((path) => `api/${path}`),
    "api/node_modules/",
    ...AGENT_FOLDERS.map((path) => `web/${path}`),
  ]);

  const readPage = async (dirPath: string, offset?: number, limit?: number) => {
    const page = await enumerateUntrackedTreeChildren({ projectLayout, dirPath, offset, limit });
    return [page.children.length, page.children[0]?.label, page.nextOffset];
  };
  expect(await readPage("api")).toEqual([500, "big", 500]);
  // Spaces and the final "/" are dropped from the path. The folder has 1202 entries, with `big`
  // first and `node_modules` last, so 202 remain from offset 1000, beginning with `file0999`. A
  // limit of 0 doesn't give an empty page.
  expect(await readPage(" api/ ", 1000, 0)).toEqual([202, "file0999", null]);
  expect(await readPage("api", 2000)).toEqual([0, undefined, null]);
  expect(await readPage("api/node_modules")).toEqual([1, "x.js", null]);
  // As a pattern, `[slug]` would match `web/s` instead.
  expect(await readPage("web/[slug]")).toEqual([1, "page.js", null]);
  expect(await readPage("gone")).toEqual([0, undefined, null]);
  await expect(readPage(" ")).rejects.toThrow("Untracked tree children require a directory path.");
});

test("lists the deepest folders of a very large tree without their files", async () => {
  const { projectLayout, write } = createProject(".");
  const paths = Array.from({ length: 60 }, (_, folder) =>
    Array.from({ length: 100 }, (_, file) => `d${folder}/f${file}`),
  );
  write(Object.fromEntries(paths.flat().map((path) => [path, ""])));
  const { roots, totalFileCount } = await enumerateUntrackedFileTree({ projectLayout, maxStats: 0 });
  // The nodes are 60 folders and 5000 files. The other 1000 files are counted but not listed.
  expect([totalFileCount, flatten(roots).length]).toEqual([6000, 5060]);
  // In text order, `d9` comes after `d59`.
  expect(roots.at(-1)).toMatchObject({ path: "d9", descendantFileCount: 100, childrenTruncated: true, children: [] });
});

test("the tree has files whose changes git is told to ignore, and those of nested repositories", async () => {
  const { createRepo, git, projectLayout, root, write } = createProject("shop");
  write({ "shop/conf.yml": "", "shop/src/build/gone": "", "shop/src/build/key": "", "shop/.gitignore": "build/\n" });
  git("shop", "add", "--all", "--force");
  git("shop", "update-index", "--skip-worktree", "src/build/key", "src/build/gone");
  git("shop", "update-index", "--assume-unchanged", "conf.yml");
  // A hidden file that is no longer on disk must not be listed.
  rmSync(join(root, "shop/src/build/gone"));
  createRepo("lib");
  // Git refuses to clone a submodule from a local path unless the file protocol is allowed. Though
  // named `dist`, the submodule isn't closed.
  git("shop", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "dist");
  createRepo("shop/added", { "code.c": "" });
  // This records `added` in the index without a `.gitmodules` entry. Even its committed `code.c`
  // is then listed, whereas the untracked `cloned` stays closed.
  git("shop", "add", "added");
  createRepo("shop/cloned", { "code.c": "" });
  write({ "shop/dist/new": "", "shop/added/new": "", "shop/cloned/new": "", "shop/cloned/node_modules/x": "" });

  const { defaultExclusions, roots } = await enumerateUntrackedFileTree({ projectLayout });
  // Nodes without children are files or closed folders.
  const files = flatten(roots).filter(({ children }) => children.length === 0);
  const hidden = "Git is told to pass over its changes";
  expect(files.map(({ heavyReason, path }) => [path, heavyReason]).sort()).toEqual([
    ["shop/added/code.c", null],
    ["shop/added/new", null],
    ["shop/cloned", "Git repository"],
    ["shop/conf.yml", hidden],
    ["shop/dist/new", null],
    ["shop/src/build/key", hidden],
  ]);
  expect(defaultExclusions.excludedPaths.filter((path) => !path.includes("/worktrees/"))).toEqual([
    "shop/cloned/",
    "shop/conf.yml",
    "shop/src/build/key",
  ]);
  const list = async (dirPath: string) => {
    const { children } = await enumerateUntrackedTreeChildren({ projectLayout, dirPath });
    return children.map(({ label }) => label);
  };
  expect(await list("shop")).toEqual(["added", "cloned", "conf.yml", "dist", "src"]);
  expect(await list("shop/src/build")).toEqual(["key"]);
  expect(await list("shop/dist")).toEqual(["new"]);
  // Once opened, the nested repository shows its committed files too, but not its `node_modules`.
  expect(await list("shop/cloned")).toEqual(["code.c", "new"]);
});

test("a name can't lead out of the project", async () => {
  const { projectLayout, root, write } = createProject("repo");
  write({ "repo/..\\outside": "1", outside: "12345" });
  // The backslash is part of the file's name. Taken as a separator, it would lead to the file of 5
  // bytes.
  expect(await enumerateUntrackedFileTree({ projectLayout })).toMatchObject({ totalFileCount: 1, totalSizeBytes: 1 });
  // The folder has to exist: a missing one could give an empty page, as `gone` does above, and
  // prove nothing.
  mkdirSync(join(root, "secret"));
  await expect(enumerateUntrackedTreeChildren({ projectLayout, dirPath: "repo/../secret" })).rejects.toThrow("outside");
});
