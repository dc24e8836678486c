/*
 * Checks that a project's id belongs to its folder and not to the path: it survives a rename or a
 * moved worktree, while copies and linked worktrees get ids of their own. `begin` acts as the
 * client does: it picks a folder, then opens the project that was found or starts a new one, and
 * returns the id. The tests compare these ids before and after folders are copied, moved or
 * deleted.
 */
import { cpSync, existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { expect, test } from "vitest";
import { validateDesktopProjectDirectory } from "../selection/validate-project-directory.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestProject, type TestProject } from "../testing/create-test-project.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/** A client whose user picks folders and starts projects in them. */
function createClient({ root }: TestProject) {
  // Picking and the service have to use the same scope and home directory, or a pick wouldn't find
  // the projects that the service has stored.
  const accountScope = createForgebayAccountScope({ viewerUserId: "mira" });
  const homeDir = join(root, "home");
  const service = createDesktopLocalPrepService({
    ...createTestScans(),
    accountScopeProvider: async () => accountScope,
    controlPlaneClient: createTestInitJobService(),
    homeDir,
  });
  return { begin, pick, service };

  async function pick(folder: string) {
    const result = await validateDesktopProjectDirectory({ accountScope, homeDir, selectedPath: join(root, folder) });
    if (!result.ok) throw new Error(result.error.message);
    return result;
  }

  /** Starts the folder's project, or opens it again, and gives its id. */
  async function begin(folder: string): Promise<string> {
    const { localPrep, repo } = await pick(folder);
    // The methods are called without their service, so they must not depend on `this`.
    const { repo: begun } = await (localPrep.exists ? service.getSnapshot : service.initializeLocalPrep)({ repo });
    expect(begun.repoRoot).toBe(join(root, folder));
    return begun.projectId;
  }
}

test.each([
  ["a repository", "shop"],
  ["a folder of repositories", "shop/api"],
])("%s keeps its project when it is renamed, and a copy is a project of its own", async (_kind, repoFolder) => {
  const project = createTestProject();
  const { createRepo, root } = project;
  createRepo(repoFolder);
  const { begin, pick, service } = createClient(project);
  const projectId = await begin("shop");
  // The copy takes along everything inside the folder, its `.git` included, so nothing in there
  // can tell it from the original.
  cpSync(join(root, "shop"), join(root, "copy"), { recursive: true });
  const copyId = await begin("copy");
  expect(copyId).not.toBe(projectId);
  // Opening both again, in turn, must not make either take over the other's id.
  expect([await begin("shop"), await begin("copy")]).toEqual([projectId, copyId]);

  renameSync(join(root, "shop"), join(root, "store"));
  // Another repository takes the old name.
  createRepo(repoFolder);
  // The old path exists again with another repository in it, so the path alone would lead to the
  // wrong project.
  expect(await begin("store")).toBe(projectId);
  const { repo } = await pick("store");
  expect(await service.enumerateUntrackedFileTree({ repo })).toMatchObject({ totalFileCount: 0 });
  await service.destroyLocalState({ repo });
  // Once the state is destroyed, the same folder is given a new id.
  expect(await pick("store")).toMatchObject({ projectIdCreated: true });
});

test("a linked worktree is a project of its own, and leaves nothing in its repository's settings", async () => {
  const project = createTestProject();
  const { createRepo, git, root } = project;
  createRepo("shop");
  git("shop", "worktree", "add", "--quiet", "../feature");
  const { begin } = createClient(project);
  // The worktree goes first, so its id would be the one in the shared settings if it were written
  // there.
  const ids = [await begin("feature"), await begin("shop")];
  expect(new Set(ids).size).toBe(2);
  git("shop", "worktree", "move", "../feature", "../moved");
  expect([await begin("moved"), await begin("shop")]).toEqual(ids);
  // A linked worktree shares this config with its repository. It must hold the repository's own
  // id.
  expect(git("shop", "config", "forgebay.projectId").trim()).toBe(ids[1]);
  // Without `--force`, Git refuses to remove a worktree that has untracked or changed files, so
  // this also shows that none were left in it.
  git("shop", "worktree", "remove", "../moved");
  expect(existsSync(join(root, "shop/.git/worktrees"))).toBe(false);
});
