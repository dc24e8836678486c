import { existsSync, mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test } from "vitest";
import { EDITABLE_SETUP_FILE_MAX_BYTES } from "../plan/editable-setup-files.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/** A project whose scans have found an env file and the person's shell settings. It has no review yet. */
async function createScannedProject() {
  const { createRepo, root, write } = createTestProject();
  createRepo("shop", { ".gitignore": "*.env\n", "known.txt": "" });
  write({
    "shop/found.env": "A=1\n",
    "shop/own.env": "B=1\n",
    "shop/open.txt": "",
    "home/.zshrc": "setopt autocd\n",
    "home/outside.env": "C=1\n",
  });
  const repo = { repoRoot: join(root, "shop"), projectId: "shop-1", alias: "shop" };
  const homeDir = join(root, "home");
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { PATH: process.env.PATH },
    homeDir,
    ...createTestScans(),
  });
  await service.initializeLocalPrep({ repo });

  const stateDir = resolveDesktopInitProjectStateDir({ accountScope: null, homeDir, projectId: repo.projectId });
  const statePath = join(stateDir, "desktop-prep-state.json");
  const readState = () => JSON.parse(readFileSync(statePath, "utf8"));
  const changeState = (fields: object) => writeFileSync(statePath, JSON.stringify({ ...readState(), ...fields }));
  const head = { schemaVersion: 2, scanFullyCompleted: true };
  const reviewable = { status: "reviewable" };
  mkdirSync(join(stateDir, "scans"));
  writeFileSync(
    join(stateDir, "scans/setup-env-secrets.json"),
    JSON.stringify({ ...head, envFiles: [{ path: "found.env" }], secretFiles: [] }),
  );
  changeState({
    phase: "awaiting_setup_review",
    scanState: { env_and_secrets: reviewable, external_config: reviewable },
  });

  return {
    add: (sourcePath: string) => service.addEnvFile({ repo, sourcePath: join(root, sourcePath) }),
    changeState,
    listCopies: () => readdirSync(join(stateDir, "env-staging")),
    /** Makes a bundle, and gives a function that says whether it still exists. */
    prepareBundle(upload: object = {}) {
      const stagingRoot = join(stateDir, "bundle-staging/1");
      mkdirSync(join(stagingRoot, "setup"), { recursive: true });
      changeState({ phase: "bundle_prepared", bundle: { stagingRoot }, upload });
      return () => existsSync(stagingRoot);
    },
    readState,
    repo,
    root,
    service,
    write,
  };
}

const readPlan = ({ setupReviewState }: DesktopLocalPrepSnapshot) => setupReviewState!.setupPlan;

test("people add, edit, reset and remove setup files, and the originals stay as they are", async () => {
  const { add, listCopies, prepareBundle, repo, root, service, write } = await createScannedProject();
  await add("home/outside.env");
  const { envFiles, externalConfigs } = readPlan(await add("shop/own.env"));
  expect(envFiles.map(({ path, scope, source }) => [path, source, scope])).toEqual([
    ["found.env", "agent", "repo"],
    [join(root, "home/outside.env"), "user", "external"],
    ["own.env", "user", "repo"],
  ]);

  const ids = [...envFiles.map(({ id }) => id), externalConfigs[0]!.shellRc!.stagingId];
  const originals = ["A=1\n", "C=1\n", "B=1\n", "setopt autocd\n"];
  for (const [index, envFileId] of ids.entries()) {
    const file = { repo, envFileId: ` ${envFileId} ` };
    expect(await service.readEnvStagingContent(file)).toEqual({ content: originals[index] });
    const isPrepared = prepareBundle();
    expect(await service.writeEnvStagingContent({ ...file, content: "TOKEN=changed\n" })).toEqual({ ok: true });
    expect(isPrepared()).toBe(false);
    expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "awaiting_setup_review", bundle: null });
    expect(await service.readEnvStagingContent(file)).toEqual({ content: "TOKEN=changed\n" });
  }
  const read = (path: string) => readFileSync(join(root, path), "utf8");
  expect(["shop/found.env", "home/outside.env", "shop/own.env", "home/.zshrc"].map(read)).toEqual(originals);

  write({ "home/outside.env": "C=2\n" });
  const isPrepared = prepareBundle();
  expect(await service.resetEnvStagingContent({ repo, envFileId: ids[1] })).toEqual({ content: "C=2\n" });
  expect(isPrepared()).toBe(false);
  expect(await service.resetEnvStagingContent({ repo, envFileId: ids[3] })).toEqual({ content: "setopt autocd\n" });

  await expect(service.removeEnvFile({ repo, envFileId: ids[0] })).rejects.toThrow(
    "Only files you added can be removed.",
  );
  const left = readPlan(await service.removeEnvFile({ repo, envFileId: ids[1] }));
  expect(left.envFiles.map(({ path }) => path)).toEqual(["found.env", "own.env"]);
  expect(listCopies().filter((name) => name.endsWith(".env"))).toHaveLength(2);
  await add("home/outside.env");
});

test("only a regular file that is small enough and doesn't travel yet can be added", async () => {
  const { add, repo, root, service, write } = await createScannedProject();
  write({ "shop/big.env": "x".repeat(EDITABLE_SETUP_FILE_MAX_BYTES + 1) });
  symlinkSync("gone.env", join(root, "shop/link.env"));
  symlinkSync("../home", join(root, "shop/elsewhere"));
  symlinkSync("shop", join(root, "shortcut"));
  // Links in the path are resolved.
  expect(readPlan(await add("shop/elsewhere/outside.env")).envFiles[1]).toMatchObject({ scope: "external" });
  expect(readPlan(await add("shortcut/own.env")).envFiles[2]).toMatchObject({ scope: "repo", path: "own.env" });
  for (const [path, message] of [
    ["shop/known.txt", "already included in your project bundle."],
    ["shop/open.txt", "already included in your project bundle."],
    ["shop/link.env", "Only regular files can be added as env files."],
    ["home", "Only regular files can be added as env files."],
    ["shop/big.env", "That file is too large to add as an env file."],
    ["shop/own.env", "That file is already in the env files list."],
    ["shop/found.env", "That file is already in the env files list."],
    ["shop", "That file path can't be added."],
  ] as const) {
    await expect(add(path), path).rejects.toMatchObject({ userMessage: expect.stringContaining(message) });
  }
  await expect(service.addEnvFile({ repo, sourcePath: " " })).rejects.toThrow("A file path is required");
});

test("edits at the same time are all kept", async () => {
  const { add, readState, repo, service } = await createScannedProject();
  const [found] = readPlan(await add("shop/own.env")).envFiles;
  await Promise.all([
    service.setCopyLocalChanges({ repo, copyLocalChanges: true }),
    service.writeEnvStagingContent({ repo, envFileId: found!.id, content: "A=2\n" }),
    add("home/outside.env"),
    service.setProjectInstanceType({ repo, resourceConfigKey: " large " }),
    service.setCopyLocalChanges({ repo, copyLocalChanges: false }),
    service.setGitSigningSetup({ repo, mode: "skip" }),
  ]);
  expect(readState()).toMatchObject({
    dirtyWorktree: { copyLocalChanges: false },
    gitSigningSetup: { status: "skipped" },
    resourceConfigKey: "large",
    userEnvFiles: [{ path: "own.env" }, { name: "outside.env" }],
  });
  expect(await service.readEnvStagingContent({ repo, envFileId: found!.id })).toEqual({ content: "A=2\n" });
});

test("a plan that a page made up gives access to no other file", async () => {
  const { add, changeState, readState, repo, root, service } = await createScannedProject();
  const [found] = readPlan(await add("shop/own.env")).envFiles;
  symlinkSync("../home", join(root, "shop/elsewhere"));
  const { setupReviewState } = readState();
  const pretend = (setupPlan: object) =>
    changeState({
      setupReviewState: { ...setupReviewState, setupPlan: { ...setupReviewState.setupPlan, ...setupPlan } },
    });
  for (const path of [
    join(root, "home/outside.env"),
    "~/outside.env",
    "../home/outside.env",
    "elsewhere/outside.env",
  ]) {
    pretend({ envFiles: [{ ...found, path }] });
    await expect(service.resetEnvStagingContent({ repo, envFileId: found!.id })).rejects.toThrow("no longer available");
  }
  pretend({ externalConfigs: [{ path: "", shellRc: { shell: "../outside", stagingId: "0123abcd" } }] });
  await expect(service.resetEnvStagingContent({ repo, envFileId: "0123abcd" })).rejects.toThrow("no longer available");
  pretend({ envFiles: [{ ...found, id: "../../desktop-prep-state" }] });
  await expect(service.readEnvStagingContent({ repo, envFileId: "../../desktop-prep-state" })).rejects.toThrow(
    "Invalid editable setup file staging id",
  );
  await expect(service.readEnvStagingContent({ repo, envFileId: null })).rejects.toThrow(
    "Unknown editable setup file.",
  );
});

test("once the service has taken a project over, its setup can be read but not changed", async () => {
  const { add, prepareBundle, repo, service } = await createScannedProject();
  const envFileId = readPlan(await add("shop/own.env")).envFiles[1]!.id;
  const isPrepared = prepareBundle({ status: "committed", manifest: { jobId: "job-1" } });
  const file = { repo, envFileId };
  for (const edit of [
    () => service.writeEnvStagingContent({ ...file, content: "" }),
    () => service.resetEnvStagingContent(file),
    () => service.removeEnvFile(file),
    () => add("home/outside.env"),
    () => service.setExplicitSetupFiles({ repo, files: [] }),
    () => service.setCopyLocalChanges({ repo, copyLocalChanges: false }),
  ]) {
    await expect(edit()).rejects.toThrow(/^Cannot change (setup files|local changes) after upload is committed\.$/);
  }
  await expect(service.setProjectInstanceType({ repo, resourceConfigKey: "large" })).rejects.toThrow(
    "Cannot change the instance type after remote setup has started.",
  );
  expect(isPrepared()).toBe(true);
  expect(await service.readEnvStagingContent(file)).toEqual({ content: "B=1\n" });
});

test("explicit setup files replace all others in the plan", async () => {
  const { add, prepareBundle, readState, repo, service } = await createScannedProject();
  await expect(service.setExplicitSetupFiles({ repo, files: [] })).rejects.toThrow("Run setup discovery");
  await add("shop/own.env");
  const isPrepared = prepareBundle();
  const { phase, ...snapshot } = await service.setExplicitSetupFiles({
    repo,
    files: [{ path: "~/outside.env", category: "env" }],
  });
  expect([phase, isPrepared()]).toEqual(["awaiting_setup_review", false]);
  const { envFiles, externalConfigs } = readPlan({ phase, ...snapshot });
  expect([envFiles.map(({ path }) => path), externalConfigs]).toEqual([["~/outside.env"], []]);
  const { setupPlanPath, userEnvFiles } = readState();
  expect(JSON.parse(readFileSync(setupPlanPath, "utf8")).envFiles).toEqual(userEnvFiles);
  const content = "C=3\n";
  await service.writeEnvStagingContent({ repo, envFileId: envFiles[0]!.id, content });
  expect(await service.resetEnvStagingContent({ repo, envFileId: envFiles[0]!.id })).toEqual({ content: "C=1\n" });
});
