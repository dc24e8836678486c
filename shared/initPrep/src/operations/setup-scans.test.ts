/*
 * Drives the local prep service through its setup scans against a project and a home folder on
 * disk, with the scans themselves replaced by scripted ones. A test sets entries of `answers` or
 * functions of `scans` to decide what a scan finds, how long it takes or how it fails, and may
 * change them between calls. It then checks the returned snapshots, the emitted `events` and the
 * saved state file. To act in the middle of a run, a test keeps the promise of the run, waits
 * until `events` shows the right moment, acts, and only then awaits the promise.
 */
import { readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { DESKTOP_INIT_SCAN_CATEGORIES } from "@orvane/forgebay-core/init-contract/scans";
import { expect, test, vi } from "vitest";
import type { AnyLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import { createTestInitJobService } from "../testing/create-test-init-job-service.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createInterruption, createTestScans } from "../testing/create-test-scans.ts";
import { createDesktopLocalPrepService } from "./create-local-prep-service.ts";

/** A computer with one project. Its scans find what a test says, or else two env files and a key. */
function createComputer() {
  const { createRepo, root, write } = createTestProject();
  createRepo("shop", { ".gitignore": ".env*\n" });
  // `.env.own` is on disk but not among the default findings below, so it can reach a review only
  // by being added by hand.
  write({ "shop/.env": "A=1\n", "shop/.env.test": "B=1\n", "shop/.env.own": "C=1\n", "home/.bashrc": "alias ll=ls\n" });
  const homeDir = join(root, "home");
  const repo = { repoRoot: join(root, "shop"), projectId: "shop-1", alias: "shop" };
  // Built from the same home folder and project id that the service gets, so the tests can open
  // its state file and env copies directly.
  const stateDir = resolveDesktopInitProjectStateDir({ accountScope: null, homeDir, projectId: repo.projectId });
  const statePath = join(stateDir, "desktop-prep-state.json");
  const { answers, requests, ...scans } = createTestScans();
  // One scan returns two kinds of findings, and they fill two separate sections of the review.
  // That is why a rescan can ask for this scan and still change only one of the sections.
  answers.env_and_secrets = () => ({
    envFiles: [{ path: ".env" }, { path: ".env.test" }],
    secretFiles: [{ path: "key" }],
  });
  const events: AnyLocalPrepSnapshot[] = [];
  const startClient = () =>
    createDesktopLocalPrepService({
      controlPlaneClient: createTestInitJobService(),
      env: { PATH: process.env.PATH },
      homeDir,
      // All clients of one computer add to the same list, so after a restart it still holds the
      // events of the first client.
      onEvent: (snapshot) => events.push(snapshot),
      // Looks the function up at each call. Passing `scans.localScanRunner` itself would fix it
      // when the client is created, and a test that replaces it later would have no effect.
      localScanRunner: (request) => scans.localScanRunner(request),
      prepareScanExecution: () => scans.prepareScanExecution(),
    });
  return {
    answers,
    events,
    repo,
    requests,
    scans,
    service: startClient(),
    /** Starts another client, once the first one has ended. */
    startClient,
    readState: () => JSON.parse(readFileSync(statePath, "utf8")),
    // Merges only the top level: a given `scanState` replaces the saved one as a whole, with all
    // its rows.
    changeState: (fields: object) =>
      writeFileSync(statePath, JSON.stringify({ ...JSON.parse(readFileSync(statePath, "utf8")), ...fields })),
    /** The copy of an env file that the person edits. */
    findCopy(snapshot: AnyLocalPrepSnapshot, path: string) {
      // The copy is named after the id in the plan, not after the path, so the snapshot has to
      // come from a finished review that lists the file. Otherwise `find` gives undefined and the
      // destructuring throws.
      const { id } = readReview(snapshot).setupPlan.envFiles.find((file) => file.path === path)!;
      const copy = join(stateDir, "env-staging", `${id}.env`);
      return {
        read: () => readFileSync(copy, "utf8"),
        write: (text: string) => writeFileSync(copy, text),
        writeLongAgo(text: string) {
          writeFileSync(copy, text);
          // Sets the file times to 1970, so the edit is older than any scan, however fast the test
          // runs and however coarse the file times are.
          utimesSync(copy, 0, 0);
        },
      };
    },
  };
}

/**
 * The `!` only quiets TypeScript. With a snapshot that has no review yet, the caller fails as soon
 * as it reads a field of the result.
 */
const readReview = ({ setupReviewState }: AnyLocalPrepSnapshot) => setupReviewState!;
/**
 * Follows the key order of `scanState`, which the tests rely on when they compare whole lists:
 * `databases` is the fourth of five entries and `services` the fifth.
 */
const listStatuses = ({ scanState }: AnyLocalPrepSnapshot) => Object.values(scanState).map(({ status }) => status);
/**
 * Turns each section into a pair such as `["reviewable", ".env,.env.test"]`. A section without
 * items gives an empty string as its second part.
 */
const listSections = (snapshot: AnyLocalPrepSnapshot) =>
  readReview(snapshot).sections.map(({ items, status }) => [status, items.map(({ title }) => title).join()]);
/** A scan that runs until it is stopped. */
const endless = (_request: unknown, signal: AbortSignal) =>
  new Promise<never>((_resolve, reject) => signal.addEventListener("abort", () => reject(signal.reason)));

test("people see what each scan does and finds, and review it in the end", async () => {
  const { answers, events, repo, requests, service } = createComputer();
  // Holds the databases scan open until the test calls `resolve`, so the half-finished review can
  // be looked at without racing against the end of the run.
  const { promise, resolve } = Promise.withResolvers<object>();
  answers.databases = async ({ onScanUpdate }) => {
    await onScanUpdate?.("databases", { status: "running", latestMessage: "Reading compose.yml" });
    return promise;
  };
  const running = service.runLocalPrep({ repo });
  // Five scans count towards the progress, so 80 means that four have ended and only `databases`
  // is still open.
  await vi.waitFor(() => expect(events.at(-1)?.progressPercent).toBe(80));
  const meanwhile = events.at(-1)!;
  expect(meanwhile.scanState.databases).toMatchObject({ status: "running", latestMessage: "Reading compose.yml" });
  // Five scans fill seven sections. The fifth section is still `running` along with its scan,
  // while a section whose scan found nothing is already `reviewable` with no titles.
  expect(listSections(meanwhile)).toEqual([
    ["reviewable", ".env,.env.test"],
    ["reviewable", "key"],
    ["reviewable", ".bashrc"],
    ["reviewable", ""],
    ["running", ""],
    ["reviewable", ""],
    ["reviewable", ""],
  ]);
  resolve({});
  const reviewed = await running;
  expect(reviewed).toMatchObject({
    phase: "awaiting_setup_review",
    currentMessage: "Review the setup plan before provisioning.",
    approvals: { databases: { status: "needs_review" } },
    agentConfig: { items: [] },
    agentThreadHistory: { items: [] },
    gitSigningSetup: { status: "not_detected" },
    setupReviewState: { planVersion: 1 },
  });
  // One request covers all scan categories; the runner isn't called once for each scan.
  expect(requests[0]).toMatchObject({
    autoRetryTransportInterruptions: true,
    codexAuthHome: "/codex/auth",
    projectRepoRelPaths: ["."],
    projectRootIsGitRepo: true,
    scanCategories: DESKTOP_INIT_SCAN_CATEGORIES,
    scanFocus: "project_with_local_config",
  });
  // The snapshot built from the saved state has to equal the one the run returned, so nothing in
  // it may exist only in the memory of the run.
  expect(await service.getSnapshot({ repo })).toEqual(reviewed);
  const { setupPlan, setupPlanPath } = readReview(reviewed);
  expect(JSON.parse(readFileSync(setupPlanPath!, "utf8"))).toEqual(setupPlan);
});

test("a rescan keeps what a person writes while it runs, and replaces earlier edits", async () => {
  const { answers, findCopy, repo, requests, service } = createComputer();
  const reviewed = await service.runLocalPrep({ repo });
  const [before, since] = [".env", ".env.test"].map((path) => findCopy(reviewed, path));
  // This edit is dated before the rescan, so the rescan may replace it. The edit of the other copy
  // happens during the scan and has to survive.
  before!.writeLongAgo("A=edited before\n");
  // Runs inside the rescan, so its two service calls have to finish while the scan is still open.
  // If the service made them wait for the scans to end, the scan would wait for itself.
  answers.env_and_secrets = async () => {
    since!.write("B=edited since\n");
    await service.setGitSigningSetup({ repo, mode: "skip" });
    await service.addEnvFile({ repo, sourcePath: join(repo.repoRoot, ".env.own") });
    return { envFiles: [{ path: ".env" }, { path: ".env.test" }], secretFiles: [{ path: "other key" }] };
  };
  const rescanRequest = { scope: "section", sections: ["env_files"], scanCategories: ["env_and_secrets"] };
  const sent = readReview(reviewed);
  // Index 1 is the section of the secrets. The approval exists only in the review that is sent
  // along, so the rescan has to take it from there.
  sent.sections[1]!.status = "approved";
  const rescanned = await service.rescanSetupReview({
    repo,
    rescanRequest: { ...rescanRequest, feedback: " There is one more. " },
    setupReviewState: sent,
  });
  // `.env` is back to the text of the project's own file, while `.env.test` keeps what was written
  // during the scan.
  expect([before!.read(), since!.read()]).toEqual(["A=1\n", "B=edited since\n"]);
  expect(rescanned).toMatchObject({
    phase: "awaiting_setup_review",
    currentMessage: "Review the updated setup plan.",
    gitSigningSetup: { status: "skipped" },
    setupReviewState: { planVersion: 2 },
  });
  // Only the env files take the new findings. The secrets stay as the person has approved them.
  expect(listSections(rescanned).slice(0, 2)).toEqual([
    ["reviewable", ".env,.env.test,.env.own"],
    ["approved", "key"],
  ]);
  // The feedback arrives without its outer spaces, filed under the scan it is meant for. The
  // thread id of the first run goes along, so the scan can go on from its earlier conversation.
  expect(requests.at(-1)).toMatchObject({
    feedbackByCategory: { env_and_secrets: "There is one more." },
    resumeThreadStatesByCategory: { env_and_secrets: { codexThreadId: "thread-env_and_secrets" } },
  });
});

// A rescan can fail at two points: while the execution is prepared, before any scan starts, or in
// the scan itself. Both have to end in the same state. The first column only completes the test
// title.
test.each([
  ["when it begins", "prepare"],
  ["later", "scan"],
])("a rescan that fails %s keeps the earlier findings and edits", async (_when, point) => {
  const { answers, findCopy, repo, scans, service } = createComputer();
  const reviewed = await service.runLocalPrep({ repo });
  const copy = findCopy(reviewed, ".env");
  copy.write("A=edited\n");
  const fail = async () => {
    throw new Error("offline");
  };
  const { prepareScanExecution } = scans;
  if (point === "prepare") scans.prepareScanExecution = fail;
  else answers.env_and_secrets = fail;

  const sections = ["env_files", "secret_files"];
  const rescanRequest = { scope: "section", sections, scanCategories: ["env_and_secrets"], feedback: "Look again." };
  const failed = await service.rescanSetupReview({ repo, rescanRequest });
  expect(failed).toMatchObject({
    currentMessage: "Desktop setup review rescan needs attention.",
    latestError: { message: "offline" },
  });
  // Both requested sections are marked as failed but keep their items, and the third, which wasn't
  // requested, keeps its status.
  expect(listSections(failed).slice(0, 3)).toEqual([
    ["failed", ".env,.env.test"],
    ["failed", "key"],
    ["reviewable", ".bashrc"],
  ]);
  expect(copy.read()).toBe("A=edited\n");
  scans.prepareScanExecution = prepareScanExecution;
});

test("after a restart, the client says which scans stopped, and can repeat them", async () => {
  const { answers, events, repo, service, startClient } = createComputer();
  answers.databases = endless;
  answers.services = endless;
  const running = service.runLocalPrep({ repo });
  // 60 means that three of the five scans have ended, which leaves the two endless ones to be cut
  // off.
  await vi.waitFor(() => expect(events.at(-1)?.progressPercent).toBe(60));
  service.stopLocalWork();
  // The first client has to be done before the next one starts, as both work on the same state
  // file.
  await expect(running).rejects.toThrow("The client was closed.");

  const next = startClient();
  const found = await next.getSnapshot({ repo });
  // The three finished scans are enough for a review, but `agentConfig` is still null because the
  // run never got to its completion. The retry below fills it in.
  expect(found).toMatchObject({ phase: "awaiting_setup_review", agentConfig: null });
  expect(listStatuses(found)).toEqual(["reviewable", "reviewable", "reviewable", "failed", "failed"]);
  expect(found.scanState.services.latestMessage).toContain("stopped when the app closed");

  answers.databases = undefined;
  answers.services = async () => {
    throw createInterruption("desktop_local_codex_scan_transport_interrupted");
  };
  // An unknown name among valid ones is dropped, and the retry goes on with the rest. A list with
  // nothing but unknown names is refused, as a later test shows.
  const retryRequest = { scanCategories: ["databases", "services", "unknown"] };
  const retried = await next.retryFailedSetupScans({ repo, retryRequest });
  // One repeated scan succeeds and the other is interrupted again. The retry still completes the
  // review and leaves only `services` to be repeated.
  expect(retried).toMatchObject({
    phase: "awaiting_setup_review",
    currentMessage: "Review completed scan results and retry failed scans before provisioning.",
    agentConfig: { items: [] },
    approvals: { services: { status: "needs_review" } },
  });
  expect(listStatuses(retried)).toEqual(["reviewable", "reviewable", "reviewable", "reviewable", "failed"]);
});

test("single scans are stopped and repeated while the others run", async () => {
  const { answers, changeState, events, readState, repo, requests, service } = createComputer();
  answers.databases = endless;
  answers.services = endless;
  const running = service.runLocalPrep({ repo });
  await vi.waitFor(() => expect(events.at(-1)?.phase).toBe("local_scan_running"));
  // Saved for the last part of this test, which needs a state from the middle of a run.
  const unfinished = readState();
  // This call waits until the scans can be stopped.
  const stopped = await service.stopLocalPrepScan({ repo, scanCategory: "databases" });
  expect(stopped.scanState).toMatchObject({
    databases: { status: "failed", error: { retryable: true } },
    services: { status: "running" },
  });
  const retry = (category: string) =>
    service.retryFailedSetupScans({ repo, retryRequest: { scanCategories: [category] } });
  // `services` is still running, so there is nothing to repeat yet. The refusal must not disturb
  // the run, which goes on below.
  await expect(retry("services")).rejects.toThrow("Only interrupted or stopped scans that are still failed");
  answers.databases = undefined;
  // The retry may return while the scan runs or after it has ended, so the test only rules out
  // `failed`.
  expect((await retry("databases")).scanState.databases.status).not.toBe("failed");
  // This stops the last scan that would never end by itself; until then `running` can't resolve.
  await service.stopLocalPrepScan({ repo, scanCategory: "services" });
  expect(listStatuses(await running)).toEqual(["reviewable", "reviewable", "reviewable", "reviewable", "failed"]);
  // The repeated scan joined the run that was under way, so the runner got no second request.
  expect(requests).toHaveLength(1);
  await expect(service.stopLocalPrepScan({ repo, scanCategory: "all" })).rejects.toThrow("Choose a scan to stop.");

  // The state that is left if a full disk has kept the scans' end from being saved.
  const rows = Object.entries<object>(unfinished.scanState);
  const scanState = Object.fromEntries(rows.map(([category, row]) => [category, { ...row, status: "running" }]));
  changeState({ ...unfinished, scanState });
  // No run stands behind the rows that say `running`. Stopping one scan therefore marks all of
  // them as failed, not just `services`, and each can be repeated.
  const found = await service.stopLocalPrepScan({ repo, scanCategory: "services" });
  expect(new Set(listStatuses(found))).toEqual(new Set(["failed"]));
});

test("scans that couldn't run stay queued for another try", async () => {
  const { repo, scans, service } = createComputer();
  const { localScanRunner } = scans;
  scans.localScanRunner = async ({ onCodexInstallingChange, onScanUpdate }) => {
    // Neither this flag nor the `rescanning` status is taken back before the error. The service
    // has to clear both itself, or the project would seem busy after the failure.
    onCodexInstallingChange?.(true);
    await onScanUpdate?.("services", { status: "rescanning" });
    throw new Error("No space left.");
  };
  const failed = await service.runLocalPrep({ repo });
  expect(failed).toMatchObject({ phase: "local_scan_pending", latestError: { message: "No space left." } });
  expect(failed).not.toHaveProperty("codexInstalling");
  expect(new Set(listStatuses(failed))).toEqual(new Set(["queued"]));
  expect(new Set(listSections(failed).map(([status]) => status))).toEqual(new Set(["pending_scan"]));
  scans.localScanRunner = localScanRunner;
  expect(await service.runLocalPrepScans({ repo })).toMatchObject({
    phase: "awaiting_setup_review",
    latestError: null,
  });
});

test("a person can skip scans and run them later", async () => {
  const { answers, events, repo, requests, service } = createComputer();
  await service.initializeLocalPrep({ repo });
  // The first skip fixes the scan focus for the project. Asking for another focus later is
  // refused, even though no scan has really run.
  const focused = { repo, scanFocus: "project_only" };
  const skipped = await service.skipLocalPrepScans({ ...focused, scanCategories: ["env_and_secrets"] });
  expect(skipped).toMatchObject({ phase: "local_scan_pending", currentMessage: "Run the remaining setup scans." });
  expect(skipped.scanState.env_and_secrets).toMatchObject({ status: "reviewable", latestMessage: "Skipped by user." });
  await expect(service.runLocalPrepScans({ repo, scanFocus: "project_with_local_config" })).rejects.toThrow(
    "Desktop setup scan focus cannot change after scans have started.",
  );
  // Without a list of categories, the call covers all scans that are left. With nothing more to
  // wait for, the review is completed as after a real run.
  expect(await service.skipLocalPrepScans({ repo })).toMatchObject({
    phase: "awaiting_setup_review",
    agentConfig: { items: [] },
    gitSigningSetup: { status: "not_detected" },
  });

  await service.setGitSigningSetup({ repo, mode: "skip" });
  // An empty list is not the same as no list: it runs nothing and leaves the finished review in
  // place, as the empty `requests` confirms.
  expect(await service.runLocalPrepScans({ repo, scanCategories: [] })).toMatchObject({
    phase: "awaiting_setup_review",
  });
  expect(requests).toEqual([]);
  answers.env_and_secrets = () => ({ envFiles: [{ path: ".env" }] });
  // Running a skipped scan clears `skippedAt` and keeps the fixed focus, although this request
  // names none. The git signing choice made before it survives as well.
  const run = await service.runLocalPrepScans({ repo, scanCategories: ["env_and_secrets"] });
  expect(listSections(run).map(([, titles]) => titles)).toEqual([".env", "", "", "", "", "", ""]);
  expect(run.scanState.env_and_secrets).toMatchObject({ skippedAt: null, scanFocus: "project_only" });
  expect(run.gitSigningSetup).toMatchObject({ status: "skipped" });
  // The message shows only during the run, so it has to be looked for among the events and not in
  // the final snapshot.
  expect(events.some(({ currentMessage }) => currentMessage === "Running selected setup scans.")).toBe(true);
});

test("a project is given up in the middle of its scans", async () => {
  const { answers, events, repo, service } = createComputer();
  answers.databases = endless;
  const running = service.runLocalPrep({ repo });
  await vi.waitFor(() => expect(events.at(-1)?.progressPercent).toBe(80));
  await expect(service.runLocalPrepScans({ repo })).rejects.toThrow("Desktop setup is already running");
  // Giving up the project ends the endless scan too. Unlike closing the client, it lets the open
  // run resolve, with the phase `destroyed`, instead of rejecting.
  await service.destroyLocalState({ repo });
  expect(await running).toMatchObject({ phase: "destroyed" });
  expect(await service.getSnapshot({ repo })).toMatchObject({ phase: "project_selection" });
});

test("a refused scan request leaves the project as it is", async () => {
  const { changeState, readState, repo, service } = createComputer();
  await service.runLocalPrep({ repo });
  // Writes the committed upload straight into the state file, so no upload has to take place.
  changeState({ phase: "remote_provisioning", upload: { status: "committed" } });
  const before = readState();
  const target = { sections: ["databases"], scanCategories: ["databases"] };
  // Each row holds an operation, the fields added to its request and a part of the expected error.
  // The blank feedback counts as none, and `x` leaves a retry without targets.
  for (const [operation, request, refusal] of [
    ["skipLocalPrepScans", {}, "Cannot skip setup scans after upload is committed."],
    [
      "rescanSetupReview",
      { rescanRequest: { ...target, scope: "global", feedback: "x" } },
      "Cannot rescan setup after",
    ],
    ["rescanSetupReview", { rescanRequest: { ...target, scope: "section", feedback: " " } }, "requires feedback"],
    ["retryFailedSetupScans", { retryRequest: target }, "Cannot retry setup scans after upload is committed."],
    ["retryFailedSetupScans", { retryRequest: { scanCategories: ["x"] } }, "requires scan targets"],
    ["runLocalPrepScans", { scanCategories: ["x"] }, "Invalid desktop setup scan category."],
  ] as const) {
    await expect(service[operation]({ repo, ...request })).rejects.toThrow(refusal);
  }
  // Compares the whole file, so a refusal that records an error or changes the phase would fail
  // here.
  expect(readState()).toEqual(before);
  expect(await service.runLocalPrepScans({ repo })).toMatchObject({
    phase: "remote_provisioning",
    currentMessage: "Remote setup is already in progress. Continue from Provision.",
  });
});

test("the review no longer names a merge that was finished during the scans", async () => {
  const { answers, repo, service } = createComputer();
  const mergeHead = join(repo.repoRoot, ".git/MERGE_HEAD");
  // Git keeps this file while a merge is unfinished. An empty one is enough to bring up the
  // warning.
  writeFileSync(mergeHead, "");
  const started = await service.initializeLocalPrep({ repo });
  expect(started).toMatchObject({ warnings: [{ title: "Git is in the middle of something" }] });
  // The merge ends while the scans run, so the warning goes away only if the warnings are worked
  // out again after the start.
  answers.databases = () => {
    rmSync(mergeHead);
    return {};
  };
  expect(await service.runLocalPrepScans({ repo })).toMatchObject({ warnings: [] });
});
