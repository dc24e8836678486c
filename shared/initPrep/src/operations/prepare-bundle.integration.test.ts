/*
 * Takes a project from its scans through the setup review to a prepared bundle, on real files, a
 * real repository and a shell script that stands in for mysqldump. Most tests get their project
 * from `reviewProject` and call its `prepare`, which sends the review back as approved. To act
 * while a bundle is being packed, a test calls `hold`, then `prepare`, then awaits `whenHeld`, and
 * lets the dump go on with `release`. Outcomes are read from the returned snapshot, the staging
 * folder and the state file on disk. The last test starts from an already prepared project and
 * looks at how an interrupted phase is picked up again.
 */
import { existsSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, onTestFinished, test, vi } from "vitest";
import type { SetupPlan } from "../plan/setup-plan.ts";
import type { SetupReviewState } from "../plan/setup-review-state.ts";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createDatabaseProject, describeDatabase } from "../testing/create-database-project.ts";
import { createPreparedProject } from "../testing/create-prepared-project.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/** A dump tool that creates a ".started" file, then waits for as long as there is a ".hold" file. */
const SLOW_DUMP = `
touch $0.started
while [ -e $0.hold ]; do sleep 0.02; done
while [ "$1" != --result-file ]; do shift; done
echo dump > "$2"`;

/** A project that is ready for its setup review. A test can pause the script that dumps its database. */
async function reviewProject() {
  const project = createDatabaseProject();
  const { addTool, createRepo, place, root, write } = project;
  const { homeDir } = place;
  // Git ignores `.env`, so it isn't one of the untracked files. It gets into a bundle as an env
  // file of the review instead.
  createRepo("shop", { ".gitignore": ".env\n", "a.txt": "1\n" });
  // The keys are relative to the project's root, so `home/` is outside the repository `shop`. No
  // scan answer names `.ssh/id`, which makes it the file that a made-up request tries to get. The
  // profile puts `bin` first in PATH, so a login shell finds the script below before an installed
  // mysqldump.
  write({
    "shop/.env": "A=1\n",
    "home/.npmrc": "registry=a\n",
    "home/.profile": `export PATH=${root}/bin:$PATH\n`,
    "home/.ssh/id": "secret",
  });
  // In the script, `$0` is its own path, so the marker files lie next to it. Without a ".hold"
  // file the first loop ends at once. The second loop drops arguments until `$1` is
  // `--result-file`, which leaves the path of the dump in `$2`.
  addTool("mysqldump", SLOW_DUMP);
  const { answers, ...scans } = createTestScans();
  // The answers have to be in place before `runLocalPrepScans`, because the review is made from
  // what the scans find.
  answers.env_and_secrets = () => ({ envFiles: [{ path: ".env" }], secretFiles: [] });
  answers.external_config = () => ({ externalConfigs: [{ path: "~/.npmrc" }] });
  answers.databases = () => ({
    databaseCandidates: [
      describeDatabase({ engine: "mysql", refs: ["host env_file .env:DB_HOST"], found: { database: "shop" } }),
    ],
  });

  const events: AnyLocalPrepSnapshot[] = [];
  const reports: unknown[] = [];
  const service = createDesktopLocalPrepService({
    controlPlaneClient: createTestInitJobService(),
    env: { ...place.databaseEnv, HOME: homeDir, PATH: process.env.PATH, SHELL: "/bin/sh" },
    homeDir,
    onEvent: (snapshot) => events.push(snapshot),
    reportRecoverableError: (report) => reports.push(report),
    ...scans,
  });
  const repo = { repoRoot: place.repoRoot, projectId: "shop-1", alias: "shop" };
  await service.initializeLocalPrep({ repo });
  const { setupReviewState } = await service.runLocalPrepScans({ repo });
  // The scope is null because the service above gets no account scope provider. With another
  // scope, this path wouldn't be the folder that the service uses.
  const stateDir = resolveDesktopInitProjectStateDir({ accountScope: null, homeDir, projectId: repo.projectId });
  const tool = join(root, "bin/mysqldump");
  return {
    ...project,
    events,
    repo,
    reports,
    service,
    stateDir,
    stagingDir: join(stateDir, "bundle-staging"),
    review: setupReviewState!,
    // Call this before `prepare`: a dump that finds no ".hold" file runs to its end, and there is
    // nothing left to wait for.
    hold: () => writeFileSync(`${tool}.hold`, ""),
    // `rmSync` without `force` throws if the file is missing, so a release without a hold fails
    // the test.
    release: () => rmSync(`${tool}.hold`),
    // The ".started" file stays after the dump, so this tells of the first dump of a project, not
    // of a later one.
    whenHeld: () => vi.waitFor(() => expect(existsSync(`${tool}.started`)).toBe(true)),
    /** Prepares a bundle as a page would, with everything that the review lists. */
    prepare: (fields: object = {}, plan: Partial<SetupPlan> = {}) => {
      // `plan` changes just the approved plan, while the review keeps its own. `fields` comes last
      // in the request, so it can replace both of them, or set the review to null.
      const review = setupReviewState!;
      return service.prepareBundle({
        repo,
        approvedSetupPlan: { ...review.setupPlan, ...plan },
        setupReviewState: approve(review),
        ...fields,
      });
    },
  };
}

/**
 * Gives a copy in which each section is approved. The review that was passed in stays unapproved,
 * so a test can use it again.
 */
const approve = (review: SetupReviewState) => ({
  ...review,
  sections: review.sections.map((section) => ({ ...section, status: "approved" })),
});
const readBundle = ({ bundle }: AnyLocalPrepSnapshot) => bundle!;

test("the bundle has the changes that the person makes while it is packed", async () => {
  const { events, hold, prepare, release, repo, review, service, stagingDir, whenHeld, write } = await reviewProject();
  write({ "shop/new.txt": "" });
  hold();
  const preparing = prepare();
  // From here on the dump is waiting, so both changes below surely fall into the time of packing.
  await whenHeld();
  const [{ id: envFileId } = { id: "" }] = review.setupPlan.envFiles;
  await service.writeEnvStagingContent({ repo, envFileId, content: "A=2\n" });
  // The request left out `copyLocalChanges`, which counts as true. The later choice has to win, as
  // `includeUntrackedArchives: false` shows below.
  await service.setCopyLocalChanges({ repo, copyLocalChanges: false });
  release();
  const prepared = await preparing;
  expect(prepared).toMatchObject({
    phase: "bundle_prepared",
    latestError: null,
    currentMessage: "Bundle contents are ready to review.",
    bundleOptions: { includeUntrackedArchives: false },
    dirtyWorktree: { untrackedPathCount: 1, untrackedPathPreview: ["new.txt"] },
  });
  const { stagingRoot } = readBundle(prepared);
  // The slice cuts the staging folder and one slash off the path, which leaves the bundle's own
  // folder name. Nothing else may lie beside it, even if the bundle had to be packed more than
  // once.
  expect(readdirSync(stagingDir)).toEqual([stagingRoot.slice(stagingDir.length + 1)]);
  // The file on disk said `A=1` when packing began, so `A=2` can come only from the edit made
  // meanwhile.
  expect(readFileSync(join(stagingRoot, "setup/artifacts/env_file/.env/.env"), "utf8")).toBe("A=2\n");
  expect(events.filter(({ phase }) => phase === "awaiting_setup_review").length).toBeGreaterThan(0);
});

test("a file that `git add` adds in an unticked folder travels only if the review showed it as a change", async () => {
  const { git, prepare, repo, service, stateDir, write } = await reviewProject();
  // The content of a file is its own name, so the added lines of a patch tell which files travel.
  const add = (name: string) => {
    write({ [`shop/keys/${name}`]: `${name}\n` });
    git("shop", "add", "keys");
  };
  add("shown-as-change");
  await service.initializeLocalPrep({ repo });
  // The review from `reviewProject` is older than the first added file. Only a new scan can show
  // that file as a change, and "late" is added after it on purpose.
  const { setupReviewState } = await service.runLocalPrepScans({ repo });
  add("late");
  const request = {
    setupReviewState: approve(setupReviewState!),
    untrackedExclusions: { version: 1, excludedPaths: ["keys/"] },
  };
  const list = join(stateDir, "added-files.json");
  // Without an argument, `addedFiles` is undefined and `JSON.stringify` leaves the key out, so the
  // state then has no list at all.
  const keepInState = (addedFiles?: string[]) => {
    const path = join(stateDir, "desktop-prep-state.json");
    writeFileSync(path, JSON.stringify({ ...JSON.parse(readFileSync(path, "utf8")), addedFiles }));
  };
  // The cases share one project and run in this order, each on the files that the one before left.
  // "Again" shows that making a bundle doesn't use the list up, and the third case that a list
  // naming "late" isn't believed just because it is there.
  const cases: [name: string, change: () => void, travels: string[]][] = [
    ["first", () => {}, ["+shown-as-change"]],
    ["again", () => {}, ["+shown-as-change"]],
    ["list that belongs to another state", () => writeFileSync(list, '["keys/late"]'), []],
    ["list gone", () => rmSync(list), []],
    ["list in an earlier client's state", () => keepInState(["keys/shown-as-change"]), ["+shown-as-change"]],
    ["no list", () => keepInState(), []],
  ];
  for (const [name, change, travels] of cases) {
    change();
    const prepared = await prepare(request);
    const patch = readFileSync(join(readBundle(prepared).stagingRoot, "repo/dirty/staged.patch"), "utf8");
    // Takes the lines that begin with a single plus: `+shown-as-change` matches, the header `+++
    // b/keys/shown-as-change` doesn't. `match` gives null when nothing matches, hence the empty
    // list.
    expect(patch.match(/^\+(?!\+).*/gm) ?? [], name).toEqual(travels);
    // "late" stays behind in all the cases, so the person is told each time.
    expect(prepared.warnings, name).toMatchObject([{ title: "Added files stay here" }]);
  }
  // A link to itself can't be read, which is different from a missing file. A missing list lets
  // the bundle go on without the files, but an unreadable one has to fail it. The path must be
  // free here, since `symlinkSync` doesn't replace a file.
  symlinkSync(list, list);
  expect(await prepare(request)).toMatchObject({
    bundle: null,
    latestError: { message: expect.stringContaining("ELOOP") },
  });
});

test("a database isn't copied if the project's settings name another server than at the review", async () => {
  const { prepare, write } = await reviewProject();
  // At the review the file held just `A=1` and named no host. Now the same reference,
  // `.env:DB_HOST`, leads to another server.
  write({ "shop/.env": "DB_HOST=prod.example\n" });
  const userMessage = expect.stringContaining("than the review shows: shop on prod.example.");
  expect(await prepare()).toMatchObject({ bundle: null, latestError: { databaseDumpFailures: [{ userMessage }] } });
  // Naming the local server is no change from the review, so the next attempt works without a new
  // approval.
  write({ "shop/.env": "DB_HOST=127.0.0.1\n" });
  expect(await prepare()).toMatchObject({ phase: "bundle_prepared", latestError: null });
});

test("keeps the result of verifying a Git host while the bundle is made", async () => {
  const { hold, prepare, release, repo, service, whenHeld } = await reviewProject();
  // Normally nothing listens on port 1 of this computer, so the check fails quickly and needs no
  // network.
  await service.setRepoSshSetup({ repo: { ...repo, origin: "ssh://git@127.0.0.1:1/shop.git" }, enabled: true });
  hold();
  const preparing = prepare();
  await whenHeld();
  // This result is stored while the bundle is being made. Finishing the bundle must not write an
  // older copy of the SSH setup over it.
  await service.verifyRepoSshSetup({ repo });
  release();
  expect(await preparing).toMatchObject({
    phase: "bundle_prepared",
    repoSshSetup: { localVerificationStatus: "failed", privateKeyBundlePath: expect.any(String) },
  });
});

test("giving the project up stops the work on its bundle, and leaves no files", async () => {
  const { hold, prepare, repo, service, stateDir, whenHeld } = await reviewProject();
  hold();
  const preparing = prepare();
  // The expectation is attached before the project is given up. Otherwise the rejection could come
  // while nobody handles it, which fails the test run.
  const refused = expect(preparing).rejects.toThrow("Desktop setup state was destroyed.");
  await whenHeld();
  await expect(prepare()).rejects.toThrow("Desktop setup is already running for this project.");
  // There is no `release` in this test: the dump would wait forever, so the work has to be
  // stopped, not waited for.
  await service.destroyLocalState({ repo });
  await refused;
  expect(existsSync(stateDir)).toBe(false);
});

test("a bundle request that a page made up is refused, and the next try works", async () => {
  const { prepare, reports, repo, review, root, service, stagingDir, stateDir } = await reviewProject();
  // By its name, `link/id` is a file of the project, but it leads to the `.ssh` folder in the home
  // directory.
  symlinkSync(join(root, "home/.ssh"), join(root, "shop/link"));
  const secret = (path: string): [object, Partial<SetupPlan>] => [{}, { secretFiles: [{ path, description: "" }] }];
  const unknown = (path: string) => `The setup review has no file "${path}". Review the files again.`;
  // A case is the expected message, followed by the arguments of `prepare`. The sixth puts the
  // secret into the review's own plan and leaves the approved plan as it was, since both are
  // checked. With a null review, the one in the state is used, and that isn't approved yet. The
  // dates are compared as text, so "2020" is older than any later ISO date and the approval counts
  // as outdated.
  const cases: [message: string, ...request: Parameters<typeof prepare>][] = [
    [unknown("~/.ssh/id"), ...secret("~/.ssh/id")],
    [unknown(`${root}/home/.ssh/id`), ...secret(`${root}/home/.ssh/id`)],
    [unknown("link/id"), ...secret("link/id")],
    [unknown("link"), ...secret("link")],
    ["Unsafe setup artifact path: a/../../home/.ssh/id", ...secret("a/../../home/.ssh/id")],
    [
      unknown("~/.ssh/id"),
      { setupReviewState: approve({ ...review, setupPlan: { ...review.setupPlan, ...secret("~/.ssh/id")[1] } }) },
    ],
    ["Approve the setup review before finalizing a bundle.", { setupReviewState: null }],
    ["Initial project configuration is invalid.", { initialProjectConfiguration: [] }],
    [
      "The setup review has changed since it was approved. Approve it again.",
      { setupReviewState: approve({ ...review, updatedAt: "2020" }) },
    ],
  ];
  for (const [message, ...request] of cases) {
    expect(await prepare(...request)).toMatchObject({
      phase: "failed_recoverable",
      latestError: { message },
      bundle: null,
    });
  }
  // One report for each refused request, without the project's id in it.
  expect(reports).toHaveLength(cases.length);
  expect(JSON.stringify(reports)).not.toContain(repo.projectId);
  expect(existsSync(stagingDir)).toBe(false);

  // These two requests fail while they are being read, before any work is tracked. They reject
  // instead of giving a snapshot, and the state file stays the same to the byte.
  const before = readFileSync(join(stateDir, "desktop-prep-state.json"), "utf8");
  await expect(service.prepareBundle({ repo })).rejects.toThrow("Approved setup plan is required.");
  await expect(prepare({}, { databaseCopies: [{}] as never })).rejects.toThrow("Approved setup plan is invalid");
  expect(readFileSync(join(stateDir, "desktop-prep-state.json"), "utf8")).toBe(before);

  const { stagingRoot } = readBundle(await prepare());
  const artifacts = join(stagingRoot, "setup/artifacts");
  // The recursive listing names folders too. An artifact lies in a folder with its own name, as
  // `.env/.env` does, so one file gives two matches.
  expect(readdirSync(artifacts, { recursive: true }).filter((path) => path.includes(".npmrc"))).toHaveLength(2);
  // A new bundle gets a folder of its own, and the one before is deleted.
  const again = readBundle(await prepare());
  expect(existsSync(stagingRoot)).toBe(false);
  expect(existsSync(again.stagingRoot)).toBe(true);
});

test("an approval counts even if the clock was set back since the last review", async () => {
  const { prepare, review } = await reviewProject();
  // Registered before the clock is changed, so the real one comes back even if the test fails.
  onTestFinished(() => void vi.useRealTimers());
  // Sets the clock five hours back. Only `Date` is faked: with fake timers, waiting within the
  // service would never end.
  vi.useFakeTimers({ toFake: ["Date"], now: Date.now() - 5 * 3_600_000 });
  // The approval is now five hours older than the known review. It still counts, because the known
  // review's date lies in the future by this clock.
  const setupReviewState = approve({ ...review, updatedAt: new Date().toISOString() });
  expect(await prepare({ setupReviewState })).toMatchObject({ phase: "bundle_prepared", latestError: null });
});

// A client that ended while packing has no whole bundle, so the project returns to its review. One
// that ended while uploading still has its bundle and can upload it again.
test.each([
  ["packaging_bundle", { bundle: null }, "awaiting_setup_review"],
  ["uploading_bundle", {}, "bundle_prepared"],
] as const)("a project can go on after its client ended in phase %s", async (phase, fields, next) => {
  const { changeState, homeDir, repo, stagingRoot } = createPreparedProject({ accountScope: null, files: { a: "a" } });
  changeState({ phase, ...fields });
  const service = createDesktopLocalPrepService({
    ...createTestScans(),
    controlPlaneClient: createTestInitJobService(),
    homeDir,
  });
  // Asking for the snapshot is enough to leave the interrupted phase; no other call is needed.
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: next });
  // What was left of the packing is deleted, while the bundle that can still be uploaded stays.
  expect(existsSync(stagingRoot)).toBe(phase === "uploading_bundle");
});
