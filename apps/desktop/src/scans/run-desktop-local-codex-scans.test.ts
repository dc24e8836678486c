/*
 * Runs whole batches of runDesktopLocalCodexScans against a small script that takes the place of
 * the CLI, in a fresh temporary folder for each test. The answers travel as JSON in the ANSWERS
 * variable, and the script picks its own by the file name of the schema it is given. Tests start a
 * batch through runScans and check the result, the status updates or the output files. Batches are
 * also collected in a shared list, because the cleanup must end them before it removes their
 * folder.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { DESKTOP_INIT_CODEX_SCAN_ASSET_FILES } from "@orvane/forgebay-core/init-contract/scan-assets";
import { DESKTOP_INIT_SCAN_CATEGORIES, type DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { createSkippedDesktopLocalCodexScanOutput } from "@orvane/init-prep/plan/scan-output";
import { readAvailableDesktopLocalCodexScanOutputs } from "@orvane/init-prep/plan/setup-plan-files";
import type { LocalScanControls, LocalScanRequest } from "@orvane/init-prep/scans/scan-runner";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { runDesktopLocalCodexScans } from "./run-desktop-local-codex-scans.ts";

/**
 * Has to equal the message in scan-errors.ts word for word. The check there compares the whole
 * trimmed text, so a longer or changed message would count as an ordinary failure.
 */
const INTERRUPTED = "stream disconnected before completion: stream closed before response.completed";

/** Stands in for the CLI: gives the test's answer, fails with a text, or runs until it is ended. */
const FAKE_CODEX = `
const after = (name) => process.argv[process.argv.indexOf(name) + 1];
const say = (event) => console.log(JSON.stringify(event));
const answer = JSON.parse(process.env.ANSWERS)[require("path").basename(after("--output-schema"))];
say({ type: "thread.started", thread_id: "thread-1" });
if (answer === "never") setInterval(() => {}, 1000);
else if (typeof answer === "string") say({ type: "turn.failed", error: { message: answer } });
else {
  require("fs").writeFileSync(after("-o"), JSON.stringify(answer));
  say({ type: "turn.completed" });
}`;

let homeDir: string;
let work: AbortController;
/**
 * Holds the batches begun by the current test, including those that it leaves running. The cleanup
 * empties it with `splice`, so nothing carries over to the next test.
 */
const batches: Promise<unknown>[] = [];
beforeEach(() => {
  work = new AbortController();
  homeDir = mkdtempSync(join(tmpdir(), "codex-scans-"));
  writeFileSync(join(homeDir, "codex.cjs"), FAKE_CODEX);
});
// The order matters: the abort ends scripts that would run forever, the wait lets their batches
// finish, and only then can the folder go without a scan still writing to it. `allSettled` is
// needed because aborted batches reject.
afterEach(async () => {
  work.abort();
  await Promise.allSettled(batches.splice(0));
  rmSync(homeDir, { recursive: true, force: true });
});

/**
 * Each starts as the empty output of its category and gets one entry, so a test can tell a real
 * finding from the default answer.
 */
const found = {
  env_and_secrets: { ...createSkippedDesktopLocalCodexScanOutput("env_and_secrets"), envFiles: [{ path: ".env" }] },
  services: {
    ...createSkippedDesktopLocalCodexScanOutput("services"),
    appEntrypoints: [{ command: "npm start", description: "" }],
  },
};

/** Scans without an answer of their own find nothing. */
function runScans(answers: Partial<Record<DesktopInitScanCategory, unknown>>, request: Partial<LocalScanRequest> = {}) {
  // Keyed by schema file name and not by category, since the script can only see its arguments. A
  // category that the test leaves out gets the empty output through `??`.
  const byFile = DESKTOP_INIT_SCAN_CATEGORIES.map((category) => [
    DESKTOP_INIT_CODEX_SCAN_ASSET_FILES[category].schema,
    answers[category] ?? createSkippedDesktopLocalCodexScanOutput(category),
  ]);
  // Returns the script's path, so no CLI is installed, and records whether the batch asked for a
  // launcher at all.
  const ensureManagedCodexLauncherImpl = vi.fn(async () => join(homeDir, "codex.cjs"));
  const updates: string[] = [];
  const result = runDesktopLocalCodexScans({
    codexAuthHome: join(homeDir, "auth"),
    ensureManagedCodexLauncherImpl,
    homeDir,
    // Keeps only category and status, for example "services running", so that tests can compare
    // plain strings.
    onScanUpdate: (category, { status }) => updates.push(`${category} ${status}`),
    projectId: "p1",
    repoRoot: homeDir,
    scanEnv: { ...process.env, ANSWERS: JSON.stringify(Object.fromEntries(byFile)) },
    signal: work.signal,
    ...request,
  });
  // Registered before the test sees the result, so the cleanup also covers a batch whose test
  // fails early.
  batches.push(result);
  return { ensureManagedCodexLauncherImpl, result, updates };
}

test("runs each wanted scan once, and writes what it found to a file", async () => {
  // "services" appears twice and "unknown" is no category. Only services and databases are left,
  // which gives two updates each and four in all.
  const scanCategories = ["services", "databases", "services", "unknown"] as DesktopInitScanCategory[];
  const { result, updates } = runScans(found, { scanCategories });
  expect(await result).toEqual({ failedScanCategories: [] });
  const outputs = await readAvailableDesktopLocalCodexScanOutputs({ accountScope: null, homeDir, projectId: "p1" });
  // env_and_secrets wasn't requested, so this batch has no result for it, and the reader reports
  // it as not fully completed although `found` has an answer for it.
  expect(outputs).toMatchObject({ services: found.services, env_and_secrets: { scanFullyCompleted: false } });
  // Sorted because the scans run in parallel and their updates may mix in any order.
  expect(updates.toSorted()).toEqual([
    "databases reviewable",
    "databases running",
    "services reviewable",
    "services running",
  ]);
});

test("goes on without a scan that the person stopped or that stays incomplete", async () => {
  // The controls arrive through a callback, and this promise lets the test wait for them.
  const controls = Promise.withResolvers<LocalScanControls>();
  const registerActiveRetryHandler = (given: LocalScanControls) => {
    controls.resolve(given);
    return () => {};
  };
  // The script gives the same answer on each run, so asking a second time doesn't make this scan
  // complete.
  const incomplete = { ...createSkippedDesktopLocalCodexScanOutput("databases"), scanFullyCompleted: false };
  const { result, updates } = runScans(
    { ...found, databases: incomplete, env_and_secrets: "never" },
    { registerActiveRetryHandler },
  );
  // Waits until the scan is under way, so that the stop ends a run in progress and not one that
  // has yet to begin.
  await vi.waitUntil(() => updates.includes("env_and_secrets running"));
  await (await controls.promise).stop("env_and_secrets");
  const stopped = {
    code: "desktop_local_codex_scan_stopped",
    message: "You stopped this scan. Retry it to finish reviewing this section.",
    retryable: true,
  };
  // The batch resolves although two scans failed: the failures come back as data, next to results
  // that are already on disk.
  expect((await result).failedScanCategories).toMatchObject([
    { category: "env_and_secrets", error: stopped },
    { category: "databases", error: { reason: "codex_scan_output_incomplete" } },
  ]);
});

test("a batch fails if all its scans were interrupted, unless the caller asks for a list of them", async () => {
  const scanCategories: DesktopInitScanCategory[] = ["databases", "services"];
  const broken = { databases: INTERRUPTED, services: INTERRUPTED };
  const first = runScans(broken, { autoRetryTransportInterruptions: true, scanCategories });
  await expect(first.result).rejects.toThrow("The scan connection was interrupted. Retry this scan.");
  // One automatic repeat: the first interruption leads to "rescanning" and a second run, and only
  // the second interruption is published as "failed".
  expect(first.updates.filter((update) => update.startsWith("services"))).toEqual([
    "services running",
    "services rescanning",
    "services running",
    "services failed",
  ]);
  // The same two interruptions now come back as a list of two instead of a rejection.
  const { result } = runScans(broken, { preserveInterruptedFailuresWithoutCompleted: true, scanCategories });
  expect((await result).failedScanCategories).toHaveLength(2);
  // Here services completes with the empty answer, so one interrupted scan out of two is listed
  // even without the option.
  expect((await runScans({ databases: INTERRUPTED }, { scanCategories }).result).failedScanCategories).toHaveLength(1);
});

test("an answer that can't be used fails the batch, once every scan has ended", async () => {
  // This answer has no `envFiles`, so it is refused when it is read. Unlike an interruption, that
  // isn't listed as a failed scan but rejects the batch.
  const { result, updates } = runScans({ ...found, env_and_secrets: { schemaVersion: 2, scanFullyCompleted: true } });
  await expect(result).rejects.toThrow("Invalid env files: expected an array.");
  // Each of the five scans ends with one such update. Finding all five right after the rejection
  // shows that the batch waited for the others.
  expect(updates.filter((update) => /reviewable|failed/.test(update))).toHaveLength(5);
});

test("a batch without scans installs nothing", async () => {
  const { ensureManagedCodexLauncherImpl, result } = runScans({}, { scanCategories: [] });
  expect(await result).toEqual({ failedScanCategories: [] });
  expect(ensureManagedCodexLauncherImpl).not.toHaveBeenCalled();
  // A blank auth home is trimmed to an empty string, and without proxy options there is no other
  // home to use.
  await expect(runScans({}, { codexAuthHome: " " }).result).rejects.toThrow(
    "Desktop setup scans require a managed Codex auth home.",
  );
});

test("an aborted batch fails with the reason for the abort", async () => {
  const { result, updates } = runScans({ databases: "never" }, { scanCategories: ["databases"] });
  // Any first update will do; it shows that the preparation is over and the abort will hit a scan.
  await vi.waitUntil(() => updates.length);
  work.abort(new Error("Desktop setup state was destroyed."));
  await expect(result).rejects.toThrow("Desktop setup state was destroyed.");
  // After an abort of the whole batch, a scan's error is passed on without being published, so no
  // "failed" update may appear.
  expect(updates).not.toContain("databases failed");
});
