import { existsSync, renameSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { createPreparedProject } from "../testing/create-prepared-project.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

test("another choice of repositories drops the bundle and the access to their Git hosts", async () => {
  const project = createPreparedProject({ accountScope: null, files: { "a.txt": "a" } });
  const { changeState, createRepo, homeDir, readState, repo, root, stagingRoot, write } = project;
  const repoRoot = join(root, "shops");
  for (const name of ["api", "web"]) createRepo(`shops/${name}`);
  write({ "shops/notes.txt": "", "shops/web/new.txt": "" });
  const onEvent = vi.fn();
  const service = createDesktopLocalPrepService({
    ...createTestScans(),
    controlPlaneClient: createTestInitJobService(),
    homeDir,
    onEvent,
  });
  const select = (selection: object) => service.selectProjectLayout({ repo: { ...repo, repoRoot }, ...selection });
  const ssh = { repoSshPublicKey: "ssh-ed25519 AAAA" };
  changeState(ssh);

  await select({ selectedRepoRelPaths: ["web", "api"], selectedProjectRootEntryRelPaths: ["notes.txt"] });
  expect(onEvent).not.toHaveBeenCalled();
  await select({ selectedProjectRootEntryRelPaths: [] });
  expect(readState()).toMatchObject({ ...ssh, bundle: null, dirtyWorktree: { untrackedPathPreview: ["web/new.txt"] } });
  expect(existsSync(stagingRoot)).toBe(false);
  await select({ selectedRepoRelPaths: ["api"] });
  expect(readState()).toMatchObject({ repoSshPublicKey: null, dirtyWorktree: { untrackedPathCount: 0 } });
  expect(onEvent).toHaveBeenCalledTimes(2);

  // "web" stays selected while its folder is missing. Choosing only "api" then deselects it, also for later.
  await select({ selectedRepoRelPaths: ["api", "web"] });
  renameSync(join(repoRoot, "web"), join(root, "web"));
  await select({ selectedRepoRelPaths: ["api"] });
  renameSync(join(root, "web"), join(repoRoot, "web"));
  expect((await claimDesktopProjectLayout({ ...repo, repoRoot })).repos).toMatchObject([{ relPath: "api" }]);

  changeState({ upload: { ...readState().upload, status: "uploading" } });
  await expect(select({ selectedRepoRelPaths: ["web"] })).rejects.toThrow("after upload has started");
  await expect(select({ selectedRepoRelPaths: "web" })).rejects.toThrow("selected repos are invalid");
});
