import { execFileSync } from "node:child_process";
import { chmodSync, existsSync, mkdirSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import { createForgebayAccountScope } from "@orvane/forgebay-core/account-scope";
import {
  resolveDesktopInitLocalLockPath,
  resolveDesktopInitLocalPrepStatePath,
  resolveDesktopInitPendingDataKeyPath,
  resolveDesktopInitScanLogDir,
} from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { type ProjectDirectoryValidation, validateDesktopProjectDirectory } from "./validate-project-directory.ts";

const accountScope = createForgebayAccountScope({ viewerUserId: "mira" });
const NO_SETUP = { project: null, alias: null, job: null, jobPhase: null };

/** A home folder and, beside it, a folder "shop" to choose. */
function createSelection() {
  const project = createTestProject();
  const homeDir = join(project.root, "home");
  const projectRoot = join(project.root, "shop");
  mkdirSync(projectRoot);
  const place = { accountScope, homeDir, projectId: "p1" };
  return {
    ...project,
    place,
    projectRoot,
    validate: (validation: Partial<ProjectDirectoryValidation> = {}) =>
      validateDesktopProjectDirectory({ accountScope, homeDir, selectedPath: projectRoot, ...validation }),
    writeState(path: string, value: object) {
      mkdirSync(dirname(path), { recursive: true });
      writeFileSync(path, JSON.stringify(value));
    },
  };
}

test("a folder is shown as a machine would get it, and isn't changed", async () => {
  const { createRepo, git, projectRoot, root, validate, write } = createSelection();
  for (const name of ["shop/api", "shop/web", "library"]) createRepo(name);
  git("shop/api", "worktree", "add", "--quiet", "../api-next");
  git("shop/web", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", "../../library", "library");
  git("shop/web", "remote", "add", "origin", "https://mira:secret@code.example/a/b.git");
  const marker = JSON.stringify({ version: 1, projectId: "around", createdAt: "now" });
  write({
    ".forgebay/project.json": marker,
    "shop/notes.md": "",
    "shop/node_modules/x.js": "",
    "shop/api/new.txt": "",
    "shop/api/build/x": "",
  });
  const readFolder = () => execFileSync("find", [projectRoot, "-printf", "%p %s %T@ %i\n"], { encoding: "utf8" });
  const before = readFolder();

  const result = await validate();
  expect(result).toMatchObject({
    ok: true,
    aliasValidation: { alias: "shop" },
    projectIdCreated: true,
    project: {
      ancestorProject: { projectId: "around", projectRoot: root },
      projectRoot,
      projectRootIsGitRepo: false,
      repos: [
        { relPath: "api", repoId: null },
        { relPath: "web", origin: "https://code.example/a/b.git" },
      ],
      availableProjectRootEntries: [
        { relPath: "api-next", kind: "directory", skippedRepoReason: "linked_worktree" },
        { relPath: "notes.md", kind: "file" },
      ],
      selectedProjectRootEntryRelPaths: ["notes.md"],
      skippedRepos: [{ relPath: "api-next", reason: "linked_worktree" }],
    },
    dirtyWorktree: {
      copyLocalChanges: null,
      stagedPathPreview: ["web/.gitmodules", "web/library"],
      untrackedPathPreview: ["api/new.txt"],
    },
    localPrep: { exists: false },
    localLocks: { status: "none", records: [] },
    registryConflict: { kind: "none" },
    remotePreflight: null,
    resumeDecision: { kind: "start_new" },
  });
  expect(readFolder()).toBe(before);
  expect(existsSync(join(root, "home"))).toBe(false);
});

test("refuses an unusable folder, selection or name with the reason", async () => {
  const { createRepo, projectRoot, root, validate, write } = createSelection();
  const refuse = async (validation: Partial<ProjectDirectoryValidation>) => {
    const result = await validate(validation);
    return result.ok ? null : [result.error.code, result.error.details];
  };
  write({ file: "" });
  expect(await refuse({ selectedPath: " " })).toEqual(["missing_project_directory", {}]);
  expect(await refuse({ selectedPath: 7 })).toEqual(["missing_project_directory", {}]);
  const gone = join(root, "gone");
  expect(await refuse({ selectedPath: gone })).toEqual(["project_directory_missing", { selectedPath: gone }]);
  const file = join(root, "file");
  expect(await refuse({ selectedPath: file })).toEqual(["project_directory_not_folder", { selectedPath: file }]);
  symlinkSync("shop", join(root, "link"));
  const linked = { selectedPath: join(root, "link") };
  expect(await refuse(linked)).toEqual(["no_supported_repos", { selectedPath: projectRoot }]);

  createRepo("shop/api");
  write({ "bin/git": "#!/bin/sh\necho No developer tools were found. >&2; exit 1" });
  chmodSync(join(root, "bin/git"), 0o755);
  vi.stubEnv("PATH", join(root, "bin"));
  expect(await refuse(linked)).toEqual(["git_unavailable", { reason: "No developer tools were found." }]);
  vi.unstubAllEnvs();
  renameSync(join(projectRoot, "api/.git/HEAD"), join(root, "HEAD"));
  expect(await refuse(linked)).toMatchObject([
    "repo_unreadable",
    { reason: expect.stringContaining("not a git repo") },
  ]);
  renameSync(join(root, "HEAD"), join(projectRoot, "api/.git/HEAD"));

  expect(await refuse(linked)).toBeNull();
  expect(await refuse({ selectedRepoRelPaths: [] })).toEqual(["no_selected_repos", { selectedPath: projectRoot }]);
  expect(await refuse({ selectedRepoRelPaths: "api" })).toEqual(["selected_repo_paths_invalid", {}]);
  expect(await refuse({ selectedRepoRelPaths: ["../x"] })).toEqual([
    "selected_repo_paths_invalid",
    { reason: "Selected project repo paths must be normalized." },
  ]);
  expect(await refuse({ selectedRepoRelPaths: ["gone"] })).toEqual([
    "selected_repo_missing",
    { reason: "Selected project repos were not found: gone." },
  ]);
  expect(await refuse({ selectedProjectRootEntryRelPaths: ["gone"], selectedRepoRelPaths: ["gone"] })).toEqual([
    "selected_project_root_entries_invalid",
    { reason: "Selected project root entries were not found: gone." },
  ]);
  expect(await refuse({ alias: "a".repeat(47) })).toEqual(["alias_too_long", { alias: "a".repeat(47), maxLength: 46 }]);
  expect(await refuse({ alias: "fgb-0123456789ab-x" })).toMatchObject(["alias_reserved", {}]);
  expect(await refuse({ remotePreflight: () => Promise.reject(new Error("offline")) })).toEqual([
    "remote_preflight_failed",
    { reason: "offline" },
  ]);
});

test("ignores a project id that is a path to another folder", async () => {
  const { createRepo, validate, write } = createSelection();
  createRepo("shop/api");
  write({ "shop/.forgebay/project.json": JSON.stringify({ version: 1, projectId: "../../..", createdAt: "now" }) });
  expect(await validate()).toMatchObject({ ok: true, projectIdCreated: true });
});

test("validating a folder again keeps the proposed id and asks the service only about changes", async () => {
  const { createRepo, projectRoot, validate } = createSelection();
  for (const name of ["shop/api", "shop/web"]) createRepo(name);
  const remotePreflight = vi.fn(async () => NO_SETUP);
  const reuse: NonNullable<ProjectDirectoryValidation["reuse"]> = {
    context: null,
    onContext: (context) => Object.assign(reuse, { context }),
  };
  const look = async (validation: Partial<ProjectDirectoryValidation>) => {
    const result = await validate({ remotePreflight, reuse, ...validation });
    return result.ok && result.repo.projectId;
  };
  const projectId = await look({});
  expect(await look({ selectedRepoRelPaths: ["web"] })).toBe(projectId);
  expect(remotePreflight).toHaveBeenCalledTimes(1);
  expect(await look({ alias: "other" })).toBe(projectId);
  expect(remotePreflight).toHaveBeenCalledTimes(2);

  rmSync(join(projectRoot, "web"), { recursive: true });
  expect(await validate({ reuse, selectedRepoRelPaths: ["api", "web"] })).toMatchObject({
    error: { code: "selected_repo_missing" },
  });
});

interface Orphan {
  name: string;
  stays: boolean;
  answer?: unknown;
  state?: object;
  lockedBy?: number;
  /** Whether the state changes while the service is asked. */
  changes?: boolean;
}

test.each<Orphan>([
  { name: "is deleted when the service knows no setup", stays: false },
  { name: "is deleted despite the lock of a program that has ended", stays: false, lockedBy: 2 ** 30 },
  { name: "stays while a running program holds the lock", stays: true, lockedBy: process.pid },
  { name: "stays while the service has no part in the setup", stays: true, state: { phase: "local_scan_pending" } },
  { name: "stays when the service gives no answer", stays: true, answer: null },
  { name: "stays when the service names a job", stays: true, answer: { job: {} } },
  { name: "stays when the service names an unknown phase", stays: true, answer: { jobPhase: "brand_new" } },
  { name: "stays when another project has the name", stays: true, answer: { alias: { alias: "shop" } } },
  { name: "stays when it changes while the service is asked", stays: true, changes: true },
])("the local state of a setup $name", async ({ answer = NO_SETUP, changes, lockedBy, stays, state }) => {
  const { createRepo, git, place, validate, writeState } = createSelection();
  createRepo("shop");
  git("shop", "config", "forgebay.projectId", "p1");
  const statePath = resolveDesktopInitLocalPrepStatePath(place);
  const writePrepState = () => writeState(statePath, state ?? { backendJob: { jobId: "job1" } });
  writeState(resolveDesktopInitPendingDataKeyPath(place), {});
  if (lockedBy) writeState(resolveDesktopInitLocalLockPath(place), { pid: lockedBy });
  // A thread of the agent that scanned the project.
  const thread = join(place.homeDir, "sessions/2026/12/31/rollout-t1.jsonl");
  writeState(thread, {});
  writeState(join(resolveDesktopInitScanLogDir(place), "scan.meta.json"), {
    codexExec: { codexHome: place.homeDir, finalThreadId: "t1" },
  });

  // An earlier validation got the same answer before the setup began.
  const reuse: NonNullable<ProjectDirectoryValidation["reuse"]> = {
    context: null,
    onContext: (context) => Object.assign(reuse, { context }),
  };
  await validate({ remotePreflight: async () => NO_SETUP, reuse });
  writePrepState();
  const remotePreflight = async () => {
    if (changes) writePrepState();
    return answer;
  };
  expect(await validate({ remotePreflight, reuse })).toMatchObject({
    ok: true,
    localPrep: { exists: stays },
    pendingBundleDataKey: stays,
  });
  expect([dirname(statePath), thread].map((path) => existsSync(path))).toEqual([stays, stays]);
});
