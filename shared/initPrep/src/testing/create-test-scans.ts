/*
 * Stands in for the scan runner: each requested category runs at once, takes its findings from
 * `answers`, writes them as a real output file and reports its progress through `onScanUpdate`.
 * While a run lasts, a registered handler can retry or stop single categories. The run ends when
 * no scan is left, then either throws or lists the failed categories. `answers` and `requests` are
 * shared by all runs of one instance.
 */
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import { createSkippedDesktopLocalCodexScanOutput } from "../plan/scan-output.ts";
import { writeDesktopLocalCodexScanOutput } from "../plan/setup-plan-files.ts";
import type { LocalScanRequest, LocalScanRunner, ScanExecution } from "../scans/scan-runner.ts";
import { toRedactedError } from "../state/redacted-error.ts";

/** Returns what a scan finds. Can also wait until the signal aborts, or throw. */
type ScanAnswer = (request: LocalScanRequest, signal: AbortSignal) => object | Promise<object>;

/** An error after which a person can try again. */
export function createInterruption(code = "desktop_local_codex_scan_stopped"): Error {
  return Object.assign(new Error("It was interrupted."), { desktopInitErrorCode: code });
}

/** Runs scans as the client does, with findings that a test gives. A scan without an answer finds nothing. */
export function createTestScans() {
  // Looked up when a scan reaches its answer, so a test can set or replace one between a failure
  // and its retry.
  const answers: Partial<Record<DesktopInitScanCategory, ScanAnswer>> = {};
  const requests: LocalScanRequest[] = [];
  const prepareScanExecution = async (): Promise<ScanExecution> => ({
    codexAuthHome: "/codex/auth",
    executionPath: "direct",
    proxyOptions: null,
  });

  const localScanRunner: LocalScanRunner = async (request) => {
    requests.push(request);
    const { accountScope = null, homeDir, onScanUpdate, projectId, scanCategories = [], signal } = request;
    const project = { accountScope, homeDir, projectId };
    const stops = new Map<DesktopInitScanCategory, AbortController>();
    const failures = new Map<DesktopInitScanCategory, unknown>();
    const tasks = new Set<Promise<void>>();

    const scan = async (category: DesktopInitScanCategory) => {
      const stop = new AbortController();
      stops.set(category, stop);
      // A retry clears the earlier failure, so a category that succeeds the second time isn't
      // reported as failed.
      failures.delete(category);
      // Aborts on either the stop of this category or the end of the whole run.
      const scanSignal = AbortSignal.any([stop.signal, ...(signal ? [signal] : [])]);
      try {
        await onScanUpdate?.(category, { status: "running", latestMessage: null, error: null });
        scanSignal.throwIfAborted();
        const found = await answers[category]?.(request, scanSignal);
        // Checked again because an answer may ignore the signal; its findings are then dropped,
        // not written.
        scanSignal.throwIfAborted();
        const output = { ...createSkippedDesktopLocalCodexScanOutput(category), ...found };
        const outputPath = await writeDesktopLocalCodexScanOutput({ ...project, category, output });
        const thread = { codexThreadId: `thread-${category}`, codexHome: "/codex/auth", executionPath: "direct" };
        await onScanUpdate?.(category, {
          ...thread,
          status: "reviewable",
          outputPath,
          latestMessage: null,
          error: null,
        });
      } catch (error) {
        // If the whole run was aborted, the error leaves the scan and rejects the run. Otherwise
        // it counts as this category's failure, and the other scans go on.
        signal?.throwIfAborted();
        failures.set(category, error);
        await onScanUpdate?.(category, { status: "failed", error: toRedactedError(error) });
      }
    };
    const start = (category: DesktopInitScanCategory) => {
      // The callback can use `task` because it runs later, after the assignment.
      const task = scan(category).finally(() => tasks.delete(task));
      tasks.add(task);
      return task;
    };
    const running = new Map(scanCategories.map((category) => [category, start(category)]));
    const withdraw = request.registerActiveRetryHandler?.({
      // Resolves once the new scans have started, without waiting for their results.
      async enqueueRetry(categories) {
        for (const category of categories) {
          await onScanUpdate?.(category, { status: "rescanning", latestMessage: null, error: null });
          running.set(category, start(category));
        }
      },
      async stop(category) {
        stops.get(category)?.abort(createInterruption());
        // Waits for the latest scan of the category, so its failure has been reported when `stop`
        // resolves.
        await running.get(category);
      },
    });
    try {
      // `Promise.all` sees only the tasks present when it is called. The loop goes round again for
      // retries added meanwhile.
      while (tasks.size > 0) await Promise.all(tasks);
    } finally {
      withdraw?.();
    }

    // Failures with this code prefix, such as a stopped scan, are returned in the result. The
    // first with another code is thrown, but only after all scans have ended.
    const unkept = [...failures.values()].find(
      (error) => !toRedactedError(error).code.startsWith("desktop_local_codex_"),
    );
    if (unkept) throw unkept;
    return {
      failedScanCategories: [...failures].map(([category, error]) => ({ category, error: toRedactedError(error) })),
    };
  };
  return { answers, requests, localScanRunner, prepareScanExecution };
}
