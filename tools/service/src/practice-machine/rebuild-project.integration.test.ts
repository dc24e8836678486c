/*
 * Takes one project from a home folder with repositories, settings, secrets and a Postgres
 * database to a second folder that plays the machine. The desktop service scans the project, takes
 * the person's choices and prepares a bundle, from whose staging folder `rebuildProject` then
 * builds directly, without encryption or transport. The steps must keep their order, as `snapshot`
 * carries the service's state from one to the next and the approval is built from the latest one.
 * The original and the machine share a home folder and a database server, so the two can be
 * compared at the end.
 */
import { readdirSync, readFileSync, rmSync } from "node:fs";
import { join } from "node:path";
import { directorySize } from "@orvane/init-prep/bundle/directory-size";
import { createDesktopLocalPrepService } from "@orvane/init-prep/operations/create-local-prep-service";
import type { SetupReviewState } from "@orvane/init-prep/plan/setup-review-state";
import type { PreparedBundleRecord } from "@orvane/init-prep/state/prepared-bundle";
import { describeDatabase } from "@orvane/init-prep/testing/create-database-project";
import { createTestHome } from "@orvane/init-prep/testing/create-test-home";
import { createTestInitJobService } from "@orvane/init-prep/testing/create-test-init-job-service";
import { createTestScans } from "@orvane/init-prep/testing/create-test-scans";
import { TEST_THREAD_IDS } from "@orvane/init-prep/testing/test-conversations";
import { expect, test } from "vitest";
import { buildApproval } from "../page/project-setup/approval.ts";
import { rebuildProject } from "./rebuild-project.ts";
import { startPostgres } from "./start-postgres.ts";

test("a machine gets the project as it is here, with all that the person has approved", async () => {
  // Disposes of the server when the test ends, even if an expectation fails.
  await using server = await startPostgres();
  await server.query("postgres", "create database shop");
  await server.query("shop", "create table items as select n from generate_series(1, 100) n");
  const { PGHOST, PGPASSWORD, PGPORT, PGUSER } = server.env;
  const databaseUrl = `postgres://${PGUSER}:${PGPASSWORD}@${PGHOST}:${PGPORT}/shop`;

  const { createRepo, git, homeDir, projectRoot, write } = createTestHome();
  // The pattern `.env` has no slash before it, so git ignores `conf/.env` as well. As git's status
  // shows none of the ignored files, the scan answers below have to name them.
  createRepo("work/app/api", { ".gitignore": ".env\nkey.pem\ndata/\n", "a.txt": "1\n", "b.txt": "1\n" });
  createRepo("work/app/web", { "index.html": "<p>Hello</p>\n" });
  write({
    ".gitconfig": '[includeIf "gitdir:~/work/"]\n\tpath = .gitconfig-work\n',
    ".gitconfig-work": "[user]\n\temail = mira@work.example\n",
    ".npmrc": "registry=https://npm.example.com\n",
    "work/app/notes/plan.md": "# Plan\n",
    "work/app/api/a.txt": "staged\n",
    "work/app/api/new.txt": "untracked\n",
    "work/app/api/.env": `DATABASE_URL=${databaseUrl}\n`,
    "work/app/api/conf/.env": "MODE=dev\n",
    "work/app/api/key.pem": "key\n",
    "work/app/api/data/1.csv": "1,2\n",
  });
  // The order makes the three states: a.txt is staged here, b.txt changes only afterwards and
  // stays unstaged, and new.txt is never added.
  git("work/app/api", "add", "a.txt");
  write({ "work/app/api/b.txt": "unstaged\n" });

  const { answers, ...scans } = createTestScans();
  answers.env_and_secrets = () => ({
    envFiles: [{ path: "api/.env" }, { path: "api/conf/.env" }],
    secretFiles: [{ path: "api/key.pem" }],
  });
  answers.external_config = () => ({ externalConfigs: [{ path: "~/.npmrc", name: "npm" }] });
  answers.extra_artifacts = () => ({ extraArtifacts: [{ path: "api/data" }] });
  answers.databases = () => ({
    databaseCandidates: [describeDatabase({ refs: ["url env_file api/.env:DATABASE_URL"] })],
  });
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { HOME: homeDir, PATH: process.env.PATH, SHELL: "/bin/sh" },
    homeDir,
    ...scans,
  });
  const project = {
    repo: { repoRoot: projectRoot, projectId: "app-1", alias: "app" },
    selectedAgents: { codex: true },
  };
  await service.initializeLocalPrep(project);
  let snapshot = await service.runLocalPrepScans(project);
  // Reads the variable at each call, so the approval is built from the state after the threads
  // were selected, not from that of the first scan.
  const readReview = () => snapshot.setupReviewState as SetupReviewState;
  const [envFile] = readReview().setupPlan.envFiles;
  // Edits what is staged for the machine. The file on disk keeps the real database URL, which is
  // why the expected files below override `api/.env`.
  await service.writeEnvStagingContent({ ...project, envFileId: envFile!.id, content: "DATABASE_URL=edited\n" });
  const threads = Object.keys(snapshot.agentThreadHistorySelection as object);
  snapshot = await service.setAgentThreadImportSelection({ ...project, selection: { [threads[0]!]: true } });

  // Deletes a reviewed file, as `git clean` does. The machine still gets it.
  rmSync(join(projectRoot, "api/conf"), { recursive: true });
  const choices = { travels: {}, instructions: "Use pnpm.", approval: null };
  snapshot = await service.prepareBundle({ ...project, ...buildApproval(readReview(), choices) });
  expect(snapshot).toMatchObject({ latestError: null, phase: "bundle_prepared" });
  const { inventory, stagingRoot, uncompressedSizeBytes } = snapshot.bundle as PreparedBundleRecord;
  const empty = inventory.categories.filter(({ totalSizeBytes }) => totalSizeBytes === 0);
  // Guards the fixture: if another category held no bytes, the rest of the test could pass without
  // having covered it.
  expect(empty.map(({ category }) => category)).toEqual(["git_lfs_worktree"]);
  expect(uncompressedSizeBytes).toBe(directorySize(stagingRoot));

  const machine = join(homeDir, "machine");
  const rebuilt = join(machine, "app");
  // Frees the name "shop" on the server that the machine is about to use. The 100 rows counted at
  // the end can thus only come from the restored dump, not from the original table.
  await server.query("postgres", "alter database shop rename to shop_before");
  const { keptDumps, manifest, plan } = await rebuildProject({
    bundleRoot: stagingRoot,
    homeDir: machine,
    projectRoot: rebuilt,
    startServer: async () => server,
  });
  // The later entries win over those read from the project: one file was edited in the review, and
  // the other is no longer on disk here.
  expect(readFiles(rebuilt)).toEqual({
    ...readFiles(projectRoot),
    "api/.env": "DATABASE_URL=edited\n",
    "api/conf/.env": "MODE=dev\n",
  });
  for (const repo of ["api", "web"]) {
    for (const question of ["status --porcelain", "diff --cached", "log --oneline --all"]) {
      // Cuts the home folder off the root, as `git` takes folders below it: `<home>/machine/app`
      // and "api" become `/machine/app/api`.
      const ask = (root: string) => git(join(root.slice(homeDir.length), repo), ...question.split(" "));
      expect(ask(rebuilt)).toBe(ask(projectRoot));
    }
  }
  // The rebuilt project lies outside of `~/work/`, so the `includeIf` condition alone wouldn't
  // apply there. The address must reach the repository all the same.
  expect(git("machine/app/api", "config", "user.email")).toBe("mira@work.example\n");
  expect(keptDumps).toEqual([]);
  expect(await server.query("shop", "select count(*) from items")).toBe("100");
  expect(readFiles(join(machine, ".forgebay/staged-external"))).toEqual({
    "external_config/3-npm/.npmrc": "registry=https://npm.example.com\n",
  });
  const conversation = Object.entries(readFiles(homeDir)).find(([path]) =>
    path.endsWith(`${TEST_THREAD_IDS.claude}.jsonl`),
  );
  // The path relative to the home folder is the key, so the conversation must lie in the same
  // place on the machine and have the same content.
  expect(readFiles(machine)).toMatchObject(Object.fromEntries([conversation!]));
  expect(manifest).toMatchObject({ includeDirtyChanges: true, repoSshSetup: { status: "skipped" } });
  expect(plan).toMatchObject({
    agentInstructions: "Use pnpm.",
    envFiles: [{ name: ".env", path: "api/.env", usage: null }, { path: "api/conf/.env" }],
  });
});

/** Reads all files except those that git and the client keep for themselves. */
function readFiles(folder: string): Record<string, string> {
  const entries = readdirSync(folder, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  // `parentPath` includes `folder`, so the names have to be cut to relative ones before two trees
  // can be compared.
  const files = entries.map((entry) => join(entry.parentPath, entry.name));
  // The filter sees only the part of a path below `folder`. That is why reading
  // `.forgebay/staged-external` itself still returns files. Names such as `.gitignore` stay, as a
  // slash must follow `.git`. Latin-1 maps each byte to one character, so binary files compare
  // exactly too.
  return Object.fromEntries(
    files
      .map((path) => [path.slice(folder.length + 1), path] as const)
      .filter(([name]) => !/(^|\/)\.(git|forgebay)\//.test(name))
      .map(([name, path]) => [name, readFileSync(path, "latin1")]),
  );
}
