/*
 * Drives the selection service through its public methods, with real folders and state files but
 * mocked sign-in, picker and remote check. `createSelection` gives each test its own project root
 * and mocks, whose answers the tests change midway to act out a cancelled picker or a switched
 * account. The cases cover how a picked folder reaches validation, when the remote answer is
 * reused or refused, and which stored setups are listed in what order.
 */
import { mkdirSync, utimesSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import {
  resolveDesktopInitLocalLockPath,
  resolveDesktopInitLocalPrepStatePath,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createDesktopProjectSelectionService } from "./create-desktop-project-selection-service.ts";

const [mira, noor] = ["mira", "noor"].map((viewerUserId) => createForgebayAccountScope({ viewerUserId }));

function createSelection() {
  const project = createTestProject();
  // Kept apart from the project folders, so that the service's own state never lies inside a
  // folder under test.
  const homeDir = join(project.root, "home");
  const accountScopeProvider = vi.fn(async () => mira!);
  const pickFiles = vi.fn(async () => [join(project.root, "shop")]);
  const remotePreflight = vi.fn(async () => ({}));
  const service = createDesktopProjectSelectionService<string>({
    accountScopeProvider,
    homeDir,
    pickFiles,
    remotePreflight,
  });
  return { ...project, accountScopeProvider, homeDir, pickFiles, remotePreflight, service };
}

test("picking a folder also validates it", async () => {
  const { createRepo, pickFiles, root, service } = createSelection();
  createRepo("shop");
  const pick = { parentWindow: "window", selectedPath: null };
  expect(await service.pickProjectDirectory(pick)).toMatchObject({ canceled: false, result: { ok: true } });
  expect(pickFiles).toHaveBeenCalledWith("window", {
    title: "Choose Project Folder",
    message: "Choose a Git repo or a folder containing project repos",
    buttonLabel: "Choose Project",
    properties: ["openDirectory"],
  });
  // An empty list is how the picker reports that the person cancelled.
  pickFiles.mockResolvedValue([]);
  expect(await service.pickProjectDirectory(pick)).toEqual({ canceled: true, result: null });
  // A given path skips the picker, which is why the call count stays at two. A missing folder is a
  // failed validation, not a cancelled pick.
  const typed = { parentWindow: null, selectedPath: join(root, "gone") };
  expect(await service.pickProjectDirectory(typed)).toMatchObject({ canceled: false, result: { ok: false } });
  expect(pickFiles).toHaveBeenCalledTimes(2);
});

test("uses the service's answer only for the account that was signed in when the check began", async () => {
  const { accountScopeProvider, createRepo, git, remotePreflight, root, service } = createSelection();
  createRepo("shop");
  git("shop", "remote", "add", "origin", "git@code.example:acme/shop.git");
  // Naming the repositories matters: a request without them would drop the reusable context, and
  // the second validation would ask again.
  const request = { selectedPath: join(root, "shop"), selectedRepoRelPaths: ["."] };
  expect(await service.validateProjectDirectory(request)).toMatchObject({ ok: true });
  await service.validateProjectDirectory(request);
  expect(remotePreflight.mock.calls).toEqual([
    [
      {
        alias: "shop",
        origin: "git@code.example:acme/shop.git",
        normalizedOrigin: "code.example/acme/shop",
        projectFingerprint: expect.any(String),
        projectId: expect.any(String),
        repoRoot: join(root, "shop"),
        selectedAgents: { codex: true, claudeCode: true },
      },
    ],
  ]);

  // The context kept for mira mustn't serve noor, so the same request asks a second time.
  accountScopeProvider.mockResolvedValue(noor!);
  await service.validateProjectDirectory(request);
  expect(remotePreflight).toHaveBeenCalledTimes(2);
  // The account changes while the answer is under way: the check began as noor and ends as mira.
  remotePreflight.mockImplementation(async () => {
    accountScopeProvider.mockResolvedValue(mira!);
    return {};
  });
  // The new alias makes the service ask again. With the same request, noor's kept context would do
  // and the mock would never run.
  expect(await service.validateProjectDirectory({ ...request, alias: "other" })).toMatchObject({
    ok: false,
    error: { details: { reason: "The signed-in account changed while the project was checked." } },
  });
});

test("setups that haven't ended are listed, the latest first", async () => {
  const { homeDir, root, service } = createSelection();
  // The projects folder doesn't exist yet, which means no setups rather than an error.
  expect(await service.listInProgressSetups()).toEqual([]);
  const repo = { repoRoot: root, alias: "shop" };
  // The first two are listed, and the stored project id "../x" must give way to the folder name.
  // `ended` is over only according to its backend job, `gone` has lost its folder, `nameless` has
  // no alias, and `damaged` isn't an object.
  const states: Record<string, object> = {
    older: { phase: "awaiting_setup_review", repo, currentMessage: " Review " },
    newer: { phase: "uploading_bundle", upload: { status: "committed" }, repo: { ...repo, projectId: "../x" } },
    ended: { phase: "uploading_bundle", backendJob: { phase: "complete" }, repo },
    gone: { phase: "awaiting_setup_review", repo: { ...repo, repoRoot: join(root, "gone") } },
    nameless: { phase: "awaiting_setup_review", repo: { repoRoot: root } },
    damaged: [],
  };
  for (const [projectId, state] of Object.entries(states)) {
    const place = { accountScope: mira!, homeDir, projectId };
    const path = resolveDesktopInitLocalPrepStatePath(place);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, JSON.stringify(state));
    if (projectId === "older") {
      // Sets the file's time to one second after the epoch. The states hold no time of their own,
      // so this puts `older` last.
      utimesSync(path, 1, 1);
      // The test's own process is certainly running, so its lock counts as live.
      writeFileSync(resolveDesktopInitLocalLockPath(place), JSON.stringify({ pid: process.pid }));
    }
  }
  expect(await service.listInProgressSetups()).toMatchObject([
    { repo: { projectId: "newer" }, uploadStatus: "committed", localLockStatus: "none", currentMessage: null },
    { repo: { projectId: "older" }, uploadStatus: null, localLockStatus: "live", currentMessage: "Review" },
  ]);
});
