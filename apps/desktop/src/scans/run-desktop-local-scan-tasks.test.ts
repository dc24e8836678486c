/*
 * Drives runDesktopLocalScanTasks with scans that are bare promises, without processes or files.
 * runTasks starts a batch, logs its calls in order and keeps the pending scan of each category,
 * which a test then resolves, rejects or stops. The tests check the order of those calls, which
 * retry requests are refused, and that the batch ends only when its scans have ended.
 */
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalScanControls } from "@orvane/init-prep/scans/scan-runner";
import { expect, test, vi } from "vitest";
import {
  createDesktopLocalScanStoppedError,
  isDesktopLocalScanStoppedError,
} from "./desktop-local-scan-stopped-error.ts";
import { type LocalScanTasks, runDesktopLocalScanTasks } from "./run-desktop-local-scan-tasks.ts";

/**
 * The batch creates its own errors of this kind. `toEqual` compares content and not identity, so
 * this one can be used as the expected value.
 */
const STOPPED = createDesktopLocalScanStoppedError();
/**
 * The retry check of runTasks compares with this very object, so another error with the same text
 * wouldn't be retryable.
 */
const interrupted = new Error("interrupted");

/** Scans that end when the test says so, or when they are stopped. */
function runTasks(changes: Partial<LocalScanTasks<string>> = {}) {
  const log: string[] = [];
  // Holds the latest promise of a category; a retry replaces the one of the attempt before.
  const scans = new Map<DesktopInitScanCategory, PromiseWithResolvers<string>>();
  // Assigned by the time runTasks returns, because the batch registers its controls synchronously,
  // before its first `await`. The `!` relies on that.
  let controls!: LocalScanControls;
  const withdraw = vi.fn();
  const batch = runDesktopLocalScanTasks({
    categories: ["databases", "services"],
    runCategory: (category, signal, isRetry) => {
      log.push(`${isRetry ? "retry" : "run"} ${category}`);
      const scan = Promise.withResolvers<string>();
      // Rejects with a text of its own, so tests can tell whether the batch passed it on or
      // replaced it with the stopped error.
      signal.addEventListener("abort", () => scan.reject(new Error("cancelled")));
      scans.set(category, scan);
      return scan.promise;
    },
    // `void` drops the number that `push` returns, as the callback has to resolve to nothing.
    publishFailure: async (category, error) => void log.push(`failed ${category}: ${(error as Error).message}`),
    publishRetry: async (category) => void log.push(`retrying ${category}`),
    isRetryableFailure: ({ error }) => error === interrupted || isDesktopLocalScanStoppedError(error),
    registerActiveRetryHandler: (given) => {
      controls = given;
      return withdraw;
    },
    ...changes,
  });
  // Tests await the batch themselves; this only prevents an unhandled rejection.
  batch.catch(() => {});
  // An attempt begins one microtask after it is started, so its promise may not be there yet. This
  // waits for it.
  const scan = (category: DesktopInitScanCategory) => vi.waitUntil(() => scans.get(category));
  return { batch, controls, log, scan, withdraw };
}

test("one scan is stopped and repeated while another goes on", async () => {
  const { batch, controls, log, scan, withdraw } = runTasks();
  // Both calls find the same attempt. The second abort changes nothing, and both wait for the same
  // end, so the log has a single failure.
  await Promise.all([controls.stop("databases"), controls.stop("databases")]);
  // The scan has ended by now, so there is nothing to stop and the call returns.
  await controls.stop("databases");
  // The duplicate is removed: one "retrying" and one "retry" line follow.
  await controls.enqueueRetry(["databases", "databases"]);
  (await scan("services")).resolve("services found");
  // This scan has already been answered, and a late stop must not turn it into a failure.
  await controls.stop("services");
  // The map now holds the promise of the retry. The one of the stopped attempt has been rejected
  // and would ignore this.
  (await scan("databases")).resolve("databases found");
  // Databases comes first although services finished earlier, since results follow the order of
  // the categories.
  expect(await batch).toEqual({
    completed: [
      { category: "databases", output: "databases found" },
      { category: "services", output: "services found" },
    ],
    failed: [],
  });
  expect(log).toEqual([
    "run databases",
    "run services",
    `failed databases: ${STOPPED.message}`,
    "retrying databases",
    "retry databases",
  ]);
  expect(withdraw).toHaveBeenCalledOnce();
  // The batch is over, so its controls refuse a request even from someone who still holds them.
  await expect(controls.enqueueRetry(["databases"])).rejects.toThrow("Only active setup scan categories");
});

test("retries only interrupted or stopped scans, and refuses a request that also has others", async () => {
  const { batch, controls, log, scan } = runTasks({ categories: ["env_and_secrets", "databases", "services"] });
  (await scan("env_and_secrets")).reject(new Error("nonsense"));
  (await scan("databases")).reject(interrupted);
  // Five lines are three starts and two failures. From here on both failures are recorded.
  await vi.waitUntil(() => log.length === 5);
  // Apart from the empty one, each request pairs databases, which could be retried, with a
  // category that can't: one outside the batch, one still running and one that failed for another
  // reason.
  const refusals: [DesktopInitScanCategory[], string][] = [
    [[], "Choose a scan to retry."],
    [["databases", "external_config"], "Only active setup scan categories can be retried."],
    [["databases", "services"], "Setup scan is already running for this category."],
    [["databases", "env_and_secrets"], "Only interrupted or stopped scans can be retried."],
  ];
  for (const [categories, message] of refusals)
    await expect(controls.enqueueRetry(categories)).rejects.toThrow(message);
  // No line was added, so a refused request didn't retry databases on its own either.
  expect(log).toHaveLength(5);

  // Not awaited on purpose: the second request has to arrive while this one is accepted but its
  // scan hasn't started.
  const retry = controls.enqueueRetry(["databases"]);
  await expect(controls.enqueueRetry(["databases"])).rejects.toThrow("already running");
  // `stop` waits until the retry has started, then stops it.
  await Promise.all([retry, controls.stop("databases")]);
  (await scan("services")).resolve("found");
  const { failed } = await batch;
  // The stopped retry replaces the earlier interruption, while the failure that nobody retried
  // stays as it was.
  expect(failed).toEqual([
    { category: "env_and_secrets", error: new Error("nonsense") },
    { category: "databases", error: STOPPED },
  ]);
});

test("a retry that begins while the failure is still being published can be stopped", async () => {
  // Keeps the first attempt inside publishFailure for as long as the test wants.
  const published = Promise.withResolvers<void>();
  const publishFailure = vi.fn(() => published.promise);
  const { batch, controls, scan } = runTasks({ categories: ["databases"], publishFailure });
  (await scan("databases")).reject(interrupted);
  await vi.waitUntil(() => publishFailure.mock.calls.length);
  // Accepted although publishing goes on, because a failed attempt gives up its place before it
  // publishes.
  await controls.enqueueRetry(["databases"]);
  // Now the first attempt finishes and cleans up. If that removed the retry from the running ones,
  // the next stop would find nothing and the batch would never end.
  published.resolve();
  await published.promise;
  await controls.stop("databases");
  expect((await batch).failed).toEqual([{ category: "databases", error: STOPPED }]);
});

test("an aborted batch waits for its scans and publishes no failures", async () => {
  const work = new AbortController();
  const { batch, controls, log, scan, withdraw } = runTasks({ signal: work.signal });
  // Services starts last, so both scans are running once it is there.
  await scan("services");
  work.abort(new Error("destroyed"));
  // Refused with the signal's own reason, before the requested categories are looked at.
  await expect(controls.enqueueRetry(["services"])).rejects.toThrow("destroyed");
  // The scans reject with "cancelled", and the batch passes on the first such error, not the
  // signal's reason.
  await expect(batch).rejects.toThrow("cancelled");
  expect(log).toEqual(["run databases", "run services"]);
  expect(withdraw).toHaveBeenCalledOnce();
});

test("a state that can't be saved ends the batch, after every scan has ended", async () => {
  const published: string[] = [];
  // Stands for an update that can't be stored, for example on a full disk.
  const publishRetry = () => Promise.reject(new Error("disk full"));
  const publishFailure = async (category: string) => void published.push(category);
  const { batch, controls } = runTasks({ publishFailure, publishRetry });
  await controls.stop("databases");
  // The same error reaches the person who asked for the retry and, below, the caller of the batch.
  await expect(controls.enqueueRetry(["databases"])).rejects.toThrow("disk full");
  await expect(batch).rejects.toThrow("disk full");
  // The failed retry ended services as well. Its failure is still published, as the batch had no
  // aborted signal, and that happens before the batch rejects.
  expect(published).toEqual(["databases", "services"]);
});

test("a batch without scans ends at once", async () => {
  expect(await runTasks({ categories: [] }).batch).toEqual({ completed: [], failed: [] });
});
