/*
 * Tests how repositories and projects get lasting ids and how those are stored, in real git
 * repositories inside temporary projects. Ids lie in two places, the files in ".forgebay" and each
 * repository's git config, and the tests change one or both between claims. They cover moved and
 * copied repositories, malformed or hostile-looking contents, pipes and links in place of files,
 * and the selection of repositories by path.
 */
import { execFileSync } from "node:child_process";
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, statSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject, type TestProject } from "../testing/create-test-project.ts";
import { claimProjectRepoDiscovery } from "./claim-project-repo-discovery.ts";
import { discoverProjectRepos } from "./discover-project-repos.ts";
import { readLocalGitConfigs } from "./local-git-config.ts";
import { readProjectRepoInventory } from "./project-repo-inventory.ts";
import { applyProjectRepoSelection, normalizeProjectRepoRelPathSelection } from "./project-repo-selection.ts";
import {
  readGitRootProjectId,
  readProjectRootMarker,
  removeProjectRootMarker,
  writeGitRootProjectId,
  writeProjectRootMarker,
} from "./project-root-marker.ts";

/**
 * Does a full round: discovers the repositories, reads the stored inventory and claims. Because
 * everything is read from disk again, two calls in a row behave like two separate runs. It returns
 * the ids by path, and the paths of the repositories whose id was written.
 */
async function claim({ root }: TestProject, selectedProjectRootEntryRelPaths?: string[]) {
  const { inventory, repoIdWrites } = await claimProjectRepoDiscovery({
    discovery: await discoverProjectRepos(root),
    existingInventory: await readProjectRepoInventory(root),
    selectedProjectRootEntryRelPaths,
  });
  const ids = Object.fromEntries(inventory?.repos.map(({ relPath, repoId }) => [relPath, repoId]) ?? []);
  return { ids, written: repoIdWrites.map(({ relPath }) => relPath) };
}

test("repositories keep their ids when they move, and copies get their own", async () => {
  const project = createTestProject();
  const { root, createRepo } = project;
  createRepo("shop");
  createRepo("web");
  const first = await claim(project, ["notes"]);
  expect(first.written).toEqual(["shop", "web"]);
  expect(statSync(join(root, ".forgebay/project-repos.json")).mode & 0o777).toBe(0o600);
  // The second claim finds both ids in place and writes none. It passes no selection, and the
  // stored "notes" must survive that.
  expect(await claim(project)).toEqual({ ids: first.ids, written: [] });
  expect(await readProjectRepoInventory(root)).toMatchObject({ selectedProjectRootEntryRelPaths: ["notes"] });

  // The copy takes the git config along, so two repositories now carry the id of "shop". The
  // copy's name sorts first, so simply giving the id to the first holder by name would pick the
  // wrong one.
  cpSync(join(root, "shop"), join(root, "a-copy"), { recursive: true });
  renameSync(join(root, "web"), join(root, "site"));
  const second = await claim(project);
  // Only the copy gets a new id. "site" keeps the id it had as "web", because the id moved with
  // its git config.
  expect(second.written).toEqual(["a-copy"]);
  expect(second.ids).toEqual({ "a-copy": expect.any(String), shop: first.ids.shop, site: first.ids.web });
  expect(second.ids["a-copy"]).not.toBe(first.ids.shop);
});

test("accepts only plain folder names as ids, wherever they come from", async () => {
  const project = createTestProject();
  const { root, createRepo, git, write } = project;
  createRepo("repo");
  // Reads the config file anew on each call, so it sees what `git config` has just written.
  const readId = async () => readGitRootProjectId((await readLocalGitConfigs([join(root, "repo/.git/config")]))[0]!);
  for (const id of ["../..", "..", "a/b", " "]) {
    write({ ".forgebay/project.json": JSON.stringify({ version: 1, projectId: id, createdAt: "now" }) });
    expect(await readProjectRootMarker(root)).toBeNull();
    git("repo", "config", "forgebay.projectId", id);
    expect(await readId()).toBeNull();
    // Reading treats a bad id as absent, but writing one must fail. Trimming turns " " into an
    // empty id, which is refused as well.
    await expect(writeProjectRootMarker({ projectId: id.trim(), projectRoot: root })).rejects.toThrow(
      "plain folder name",
    );
  }
  // Each entry is unusable in its own way: null, a number, an id that isn't text, and an id that
  // is a path. `skippedRepos` isn't even a list.
  const entries = [null, 7, { repoId: 1, relPath: "repo" }, { repoId: "../x", relPath: "repo" }];
  write({ ".forgebay/project-repos.json": JSON.stringify({ version: 1, repos: entries, skippedRepos: "none" }) });
  git("repo", "config", "forgebay.repoId", "../..");
  // With no usable id in the inventory or the git config, the claim must make a fresh one: 36
  // characters, hexadecimal digits and hyphens.
  expect((await claim(project)).ids).toEqual({ repo: expect.stringMatching(/^[0-9a-f-]{36}$/) });

  await writeProjectRootMarker({ projectId: "shop", projectRoot: root, createdAt: "now" });
  // Compares the exact text, so the order of the keys, the indentation and the final line break
  // are all fixed.
  expect(readFileSync(join(root, ".forgebay/project.json"), "utf8")).toBe(
    '{\n  "version": 1,\n  "projectId": "shop",\n  "createdAt": "now"\n}\n',
  );
  // The id looks like an option of `git config` and must still be stored as a plain value.
  await writeGitRootProjectId(join(root, "repo"), "--edit");
  expect(await readId()).toBe("--edit");
});

// Covers an empty file, JSON that breaks off, a list in place of an object and an unknown version.
// The same text goes into the marker and the inventory, and both must read as null.
test.each(["", "{", "[]", '{"version":2,"projectId":"a","createdAt":"now"}'])(
  "ignores an invalid marker: %j",
  async (text) => {
    const { root, write } = createTestProject();
    write({ ".forgebay/project.json": text, ".forgebay/project-repos.json": text });
    expect([await readProjectRootMarker(root), await readProjectRepoInventory(root)]).toEqual([null, null]);
  },
);

test("doesn't wait for a pipe in the marker's place", async () => {
  const { root } = createTestProject();
  mkdirSync(join(root, ".forgebay"));
  // Opening a named pipe for reading normally blocks until something opens it for writing. Nothing
  // does so here, so a plain read would hang until the test times out.
  execFileSync("mkfifo", [join(root, ".forgebay/project.json")]);
  expect(await readProjectRootMarker(root)).toBeNull();
});

test("reads and writes nothing through links out of the project's folder", async () => {
  const project = createTestProject();
  const { root, createRepo, write } = project;
  createRepo("project/repo");
  mkdirSync(join(root, "elsewhere"));
  write({ "elsewhere/project.json": JSON.stringify({ version: 1, projectId: "other", createdAt: "now" }) });
  // The link's target counts from the folder that holds the link, so it leads to "elsewhere",
  // outside the inner project though still within the test's root.
  symlinkSync("../elsewhere", join(root, "project/.forgebay"));
  const projectRoot = join(root, "project");
  expect(await readProjectRootMarker(projectRoot)).toBeNull();
  await expect(writeProjectRootMarker({ projectId: "shop", projectRoot })).rejects.toThrow("is a link");
  // Removal doesn't throw here, unlike writing, but it must leave the file behind the link alone.
  await removeProjectRootMarker(projectRoot);
  expect(readdirSync(join(root, "elsewhere"))).toEqual(["project.json"]);

  const config = join(root, "project/repo/.git/config");
  renameSync(config, join(root, "config"));
  // The repository still works through the link, yet a write would change a file outside the
  // project's folder.
  symlinkSync(join(root, "config"), config);
  const before = readFileSync(config, "utf8");
  await expect(writeGitRootProjectId(join(projectRoot, "repo"), "shop")).rejects.toThrow("are a link");
  expect(readFileSync(config, "utf8")).toBe(before);
  // Git writes a config by way of a ".lock" file beside it; one left behind would block later
  // writes.
  expect(existsSync(`${config}.lock`)).toBe(false);
});

test("selects only repositories that exist", async () => {
  const { root, createRepo } = createTestProject();
  // On POSIX systems a backslash is an ordinary character in a name, so "b\c" is one folder and
  // must not be read as a path with two parts.
  for (const name of ["a", "b\\c"]) createRepo(name);
  const discovery = await discoverProjectRepos(root);
  // A null selection means all repositories and an empty list means none. Without "ignore", a path
  // that isn't found is an error, and the message names every missing one.
  const select = (selectedRepoRelPaths: string[] | null, missing?: "ignore") =>
    applyProjectRepoSelection({ discovery, selectedRepoRelPaths, missing }).repos.map(({ relPath }) => relPath);
  expect(select(null)).toEqual(["a", "b\\c"]);
  expect(select(["b\\c"])).toEqual(["b\\c"]);
  expect(select([])).toEqual([]);
  expect(select(["a", "gone"], "ignore")).toEqual(["a"]);
  expect(() => select(["a", "gone", "lost"])).toThrow("Selected project repos were not found: gone, lost.");
  // Normalizing a selection trims the paths, removes repeats and sorts: " a " and "a" become one
  // entry, and "." comes first.
  expect(normalizeProjectRepoRelPathSelection(["b", " a ", "a", "."])).toEqual([".", "a", "b"]);
  // Paths that would need rewriting are refused rather than corrected, although "a/../b" plainly
  // leads to "b".
  for (const path of ["./a", "a/", "a/../b"]) expect(() => select([path])).toThrow("must be normalized");
  for (const path of ["/a", " "]) expect(() => select([path])).toThrow("must be relative");
});
