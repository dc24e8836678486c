/*
 * Runs the local prep service against git repositories on disk, while the account provider and the
 * control plane are mocks whose answers the tests change. The tests start a project, disturb it
 * with locks, full disks, switched accounts or edited state files, and then compare the returned
 * snapshots, the events and what is left on disk. They share no state, because each one creates a
 * client of its own.
 */
import { execFileSync } from "node:child_process";
import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test, vi } from "vitest";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { mountSmallDisk } from "../testing/mount-small-disk.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/**
 * Two accounts, so that a test can switch between them in the middle of an operation.
 */
const [mira, noor] = ["mira", "noor"].map((viewerUserId) => createForgebayAccountScope({ viewerUserId }));

/** A client on a computer with one project, a folder that holds two repositories. */
function createClient() {
  const { root, createRepo, write } = createTestProject();
  for (const name of ["api", "web"]) createRepo(`shop/${name}`);
  // Only the draft lies inside a repository. The notes lie beside both of them, so they don't
  // count as untracked.
  write({ "shop/notes.md": "", "shop/api/draft.md": "" });
  const homeDir = join(root, "home");
  const repo = { repoRoot: join(root, "shop"), projectId: "shop-1", alias: "shop" };
  const accountScopeProvider = vi.fn(async () => mira!);
  const events: AnyLocalPrepSnapshot[] = [];
  // By default the service confirms the deletion and knows of no job; tests replace these answers
  // one call at a time.
  const controlPlaneClient = {
    destroyDesktopInitAndStartOver: vi.fn(async (): Promise<unknown> => ({ destroyed: true })),
    fetchDesktopInitJobProgress: vi.fn(async (): Promise<unknown> => ({ job: null })),
  };
  const service = createDesktopLocalPrepService({
    accountScopeProvider,
    controlPlaneClient: createTestInitJobService(controlPlaneClient),
    env: { PATH: process.env.PATH },
    homeDir,
    ...createTestScans(),
    onEvent: (snapshot) => events.push(snapshot),
  });
  // Account and project together decide the folder, so the same project has separate state for the
  // second account.
  const resolveStateDir = (accountScope = mira!) =>
    resolveDesktopInitProjectStateDir({ accountScope, homeDir, projectId: repo.projectId });
  // `readFolder` drops the bare "[forgebay]" header from the git settings, so that an empty
  // section left behind doesn't count as a difference. Settings below the header would still show
  // up.
  return {
    accountScopeProvider,
    controlPlaneClient,
    events,
    repo,
    resolveStateDir,
    service,
    /** Reads those parts of the project's folder that the client changes. */
    readFolder: () => ({
      entries: readdirSync(repo.repoRoot),
      settings: ["api", "web"].map((name) =>
        readFileSync(join(repo.repoRoot, name, ".git/config"), "utf8").replace("[forgebay]\n", ""),
      ),
    }),
    // Merges into the saved state at the top level only: a given `upload` replaces the whole saved
    // one. Without a state file it begins with an empty object, so a test can make up a state
    // before any start.
    writeState(fields: object) {
      const path = join(resolveStateDir(), "desktop-prep-state.json");
      mkdirSync(dirname(path), { recursive: true });
      const state = existsSync(path) ? JSON.parse(readFileSync(path, "utf8")) : {};
      writeFileSync(path, JSON.stringify({ ...state, ...fields }));
    },
  };
}

test("a project can be started twice and given up without a trace", async () => {
  const { events, readFolder, repo, resolveStateDir, service } = createClient();
  // Taken before the first call, to compare with the folder after the project is given up.
  const before = readFolder();
  // Nothing is saved yet, so the agents come from the request, and the one it doesn't mention is
  // off.
  expect(await service.getSnapshot({ repo, selectedAgents: { codex: true } })).toMatchObject({
    phase: "project_selection",
    selectedAgents: { codex: true, claudeCode: false },
  });

  // The spaces around the key are there on purpose: the snapshot must have it trimmed.
  const started = await service.initializeLocalPrep({ repo, copyLocalChanges: false, resourceConfigKey: " large " });
  expect(started).toMatchObject({
    phase: "local_scan_pending",
    currentMessage: "Review setup scans before running them.",
    resourceConfigKey: "large",
    dirtyWorktree: { copyLocalChanges: false, untrackedPathPreview: ["api/draft.md"] },
  });
  // The last event, the returned snapshot and a later read must agree.
  expect(events.at(-1)).toEqual(started);
  expect(await service.getSnapshot({ repo })).toEqual(started);
  expect(readFolder().entries).toContain(".forgebay");
  expect(readdirSync(resolveStateDir())).toEqual(["desktop-prep-state.json", "project-layout-claims.json"]);
  // The one file is "api/draft.md".
  expect(await service.enumerateUntrackedFileTree({ repo })).toMatchObject({ totalFileCount: 1 });
  // The offset is text, not a number, so it counts as 0 and the only child is returned. A numeric
  // offset of 1 would skip that child and give an empty page.
  expect(await service.enumerateUntrackedTreeChildren({ repo, dirPath: "api", offset: "1" })).toMatchObject({
    children: [{ path: "api/draft.md" }],
  });

  // The second start finds what the first one wrote into the folder, and adds nothing.
  await service.initializeLocalPrep({ repo });
  expect(await service.destroyLocalState({ repo })).toMatchObject({ phase: "destroyed", backendJob: null });
  expect(readFolder()).toEqual(before);
  expect(existsSync(resolveStateDir())).toBe(false);
  // With the state folder gone, the project looks as if it had never been started.
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "project_selection" });
  expect(service.hasActiveLocalWork()).toBe(false);
});

test("giving up a project works on a full disk, and frees space", async ({ skip }) => {
  const { readFolder, repo, resolveStateDir, service } = createClient();
  const before = readFolder();
  // The small disk takes the place of the state folder, so only the client's own state runs out of
  // space, not the repositories.
  mountSmallDisk(resolveStateDir(), skip);
  await service.initializeLocalPrep({ repo });
  // Makes sure that the disk really is full before the project is given up.
  expect(() => writeFileSync(join(resolveStateDir(), "bundle"), Buffer.alloc(500_000))).toThrow("ENOSPC");
  await service.destroyLocalState({ repo });
  // The folder itself is a mount point and can't be removed, so it is expected to be empty rather
  // than gone.
  expect(readdirSync(resolveStateDir())).toEqual([]);
  expect(readFolder()).toEqual(before);
});

test("an operation keeps the account that it began with", async () => {
  const { accountScopeProvider, controlPlaneClient, repo, resolveStateDir, service, writeState } = createClient();
  // The first question about the account gets the first one, and later questions get the second. A
  // start that asked again midway would write into the wrong folder.
  accountScopeProvider.mockResolvedValueOnce(mira!).mockResolvedValue(noor!);
  await service.initializeLocalPrep({ repo });
  expect(existsSync(resolveStateDir(noor))).toBe(false);
  // This read runs for the second account, which has no state for the project.
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "project_selection" });

  // The job belongs to the first account, but the request is sent for the account that is signed in by now.
  writeState({ backendJob: { jobId: "job-1" } });
  // The service doesn't confirm the deletion, as it was asked on behalf of an account that doesn't
  // own the job.
  controlPlaneClient.destroyDesktopInitAndStartOver.mockResolvedValue({ destroyed: false });
  // The operation begins with the first account again; after this one answer the provider returns
  // to the second.
  accountScopeProvider.mockResolvedValueOnce(mira!);
  await expect(service.destroyLocalState({ repo })).rejects.toThrow("account changed");
  // The first account's state must survive, or its remote job could no longer be found from here.
  expect(existsSync(resolveStateDir())).toBe(true);
});

test("local state is deleted only once the service has nothing of the project any more", async () => {
  const { accountScopeProvider, controlPlaneClient, repo, resolveStateDir, service, writeState } = createClient();
  const { destroyDesktopInitAndStartOver: destroy, fetchDesktopInitJobProgress: progress } = controlPlaneClient;
  await service.initializeLocalPrep({ repo });
  // The spaces test that the id is trimmed before it is sent; the last request below expects
  // "job-1".
  writeState({ backendJob: { jobId: " job-1 " } });

  // While offline, the client can't find out who is signed in, either.
  accountScopeProvider.mockResolvedValueOnce(mira!).mockRejectedValue(new Error("no answer"));
  destroy.mockRejectedValueOnce(new Error("offline"));
  // The first failure has to reach the person, not the "no answer" from the account provider.
  await expect(service.destroyLocalState({ repo })).rejects.toThrow("offline");
  accountScopeProvider.mockResolvedValue(mira!);
  // The deletion request itself succeeds from here on, but the job's progress reports a failed
  // cleanup, and that must be enough to stop.
  progress.mockResolvedValueOnce({ job: { cleanupStatus: "failed", lastError: { message: "stuck" } } });
  await expect(service.destroyLocalState({ repo })).rejects.toThrow("stuck");
  // Without a message from the service, a general one is used.
  progress.mockResolvedValueOnce({ job: { cleanupStatus: "failed" } });
  await expect(service.destroyLocalState({ repo })).rejects.toThrow("Desktop init remote cleanup failed.");
  expect(existsSync(resolveStateDir())).toBe(true);

  // The first answer says that the deletion is still going on, so the client has to ask again
  // before it deletes its own state.
  progress
    .mockResolvedValueOnce({ job: { phase: "destroying" } })
    .mockResolvedValueOnce({ job: { phase: "destroyed" } });
  // The job in the request is ignored in favour of the saved one, as the next check shows.
  await service.destroyLocalState({ repo, backendJob: { jobId: "other" } });
  expect(progress).toHaveBeenLastCalledWith({ jobId: "job-1", projectFingerprint: "shop-1", projectId: "shop-1" });
  expect(existsSync(resolveStateDir())).toBe(false);
});

test("a start that isn't possible says why, and leaves an existing project as it is", async () => {
  const { events, readFolder, repo, resolveStateDir, service, writeState } = createClient();
  const before = readFolder();
  const lock = join(resolveStateDir(), "desktop-init.lock.json");
  mkdirSync(dirname(lock), { recursive: true });
  // The parent process is running and isn't this one, so the lock counts as held by somebody else.
  writeFileSync(lock, JSON.stringify({ pid: process.ppid }));
  for (const operation of [service.initializeLocalPrep, service.destroyLocalState]) {
    await expect(operation({ repo })).rejects.toThrow(
      `Desktop init is already running for this project (pid ${process.ppid}).`,
    );
  }
  // The lock has to be checked before anything is written into the project's folder.
  expect(readFolder()).toEqual(before);
  execFileSync("rm", [lock]);

  await expect(service.initializeLocalPrep({ repo, scanFocus: "all" })).rejects.toThrow(
    "Invalid desktop setup scan focus.",
  );
  // The error names the selected repository that doesn't exist.
  await expect(service.initializeLocalPrep({ repo, selectedRepoRelPaths: ["gone"] })).rejects.toThrow("gone");
  // None of the refused starts may announce a snapshot.
  expect(events).toEqual([]);

  // After a committed upload, a start returns the existing phase with a hint instead of beginning
  // anew.
  writeState({ upload: { status: "committed" }, phase: "remote_provisioning" });
  expect(await service.initializeLocalPrep({ repo })).toMatchObject({
    phase: "remote_provisioning",
    currentMessage: "Remote setup is already in progress. Continue from Provision.",
  });
});

test("a project whose state can't be read at the moment is neither restarted nor treated as given up", async () => {
  const { repo, resolveStateDir, service, writeState } = createClient();
  await service.initializeLocalPrep({ repo });
  writeState({ upload: { status: "committed" }, phase: "remote_provisioning", backendJob: { jobId: "job-1" } });
  const path = join(resolveStateDir(), "desktop-prep-state.json");
  renameSync(path, `${path}.real`);
  // A link to itself makes reads fail with ELOOP. Unlike a missing file, that doesn't mean that
  // there is no state.
  symlinkSync(path, path);
  for (const operation of [service.getSnapshot, service.initializeLocalPrep, service.destroyLocalState]) {
    await expect(operation({ repo })).rejects.toMatchObject({ code: "ELOOP" });
  }
  rmSync(path);
  renameSync(`${path}.real`, path);
  // The state is as it was, so none of the three failed operations replaced or deleted it.
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "remote_provisioning" });
});

test("scans that stopped when an earlier client ended can be repeated", async () => {
  const { events, repo, service, writeState } = createClient();
  const row = (status: string) => ({ status, updatedAt: "then" });
  // One scan has finished, and two were cut short in the two different statuses of a scan at work.
  const scanState = { env_and_secrets: row("reviewable"), databases: row("running"), services: row("rescanning") };
  const sections = [{ scanCategory: "databases", status: "reviewable" }, { scanCategory: "env_and_secrets" }];
  writeState({ phase: "local_scan_running", scanState, setupReviewState: { sections }, latestError: { code: "x" } });

  // Both cut-short statuses end as the same failure, which allows a retry.
  const stopped = { status: "failed", error: { code: "desktop_local_codex_scan_stopped", retryable: true } };
  // The databases section fails along with its scan, although it was reviewable itself. The
  // finished scan and its section stay untouched.
  const recovered = {
    phase: "local_scan_pending",
    currentMessage: "Continue reviewing your setup scans.",
    latestError: null,
    scanState: { databases: stopped, services: stopped, env_and_secrets: row("reviewable") },
    setupReviewState: { sections: [{ status: "failed", errorRetryable: true }, { scanCategory: "env_and_secrets" }] },
  };
  expect(await service.getSnapshot({ repo })).toMatchObject(recovered);
  // A second read must give the same result: the recovery may not depend on finding running scans
  // again.
  expect(await service.getSnapshot({ repo })).toMatchObject(recovered);
  // Recovering while reading isn't announced as an event.
  expect(events).toEqual([]);
});
