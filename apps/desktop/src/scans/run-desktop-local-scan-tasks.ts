/*
 * Keeps a batch of parallel attempts in a few maps that the nested functions share. `start`
 * launches an attempt, and `follow` adds its promise to a set that the main loop waits on until it
 * is empty. `stop` aborts one attempt, while `enqueueRetry` checks a request and starts new ones,
 * which keeps the loop going. The first task that rejects triggers `tearDown`, which aborts the
 * rest; the batch then rejects with that error once they have ended.
 */
import type { DesktopInitScanCategory } from "@orvane/forgebay-core/init-contract/scans";
import type { LocalScanControls } from "@orvane/init-prep/scans/scan-runner";
import { createDesktopLocalScanStoppedError } from "./desktop-local-scan-stopped-error.ts";

export interface LocalScanTasks<Output> {
  categories: readonly DesktopInitScanCategory[];
  /** Aborts all scans. */
  signal?: AbortSignal | null;
  /**
   * Has to end when the signal aborts, because both `stop` and the batch wait for its promise.
   * `isRetry` is true only for attempts that began through `enqueueRetry`.
   */
  runCategory(category: DesktopInitScanCategory, signal: AbortSignal, isRetry: boolean): Promise<Output>;
  /**
   * A rejection ends the whole batch, as does one from `publishRetry`.
   */
  publishFailure(category: DesktopInitScanCategory, error: unknown): Promise<void>;
  publishRetry(category: DesktopInitScanCategory): Promise<void>;
  isRetryableFailure(failure: LocalScanFailure): boolean;
  /** Gets the controls to stop or retry single scans during the batch, and returns a function that withdraws them. */
  registerActiveRetryHandler?: ((controls: LocalScanControls) => () => void) | null;
}

export interface LocalScanFailure {
  category: DesktopInitScanCategory;
  error: unknown;
}

/**
 * Both lists follow the order of `categories`. A category ends up in one of them, not both: only a
 * failed one can be retried, and starting it again removes the old failure.
 */
export interface LocalScanTasksResult<Output> {
  completed: { category: DesktopInitScanCategory; output: Output }[];
  failed: LocalScanFailure[];
}

/**
 * One run of a scan. Its identity matters: an attempt that ends late compares itself with the
 * running one to see whether a retry has taken its place.
 */
interface Attempt {
  controller: AbortController;
  task: Promise<void>;
}

/**
 * Runs scans in parallel, while the user can stop or retry single ones. Resolves when all have ended, even if some have
 * failed. Rejects if the batch was aborted or an outcome couldn't be published, but only after all have ended.
 */
export async function runDesktopLocalScanTasks<Output>({
  categories,
  isRetryableFailure,
  publishFailure,
  publishRetry,
  registerActiveRetryHandler,
  runCategory,
  signal,
}: LocalScanTasks<Output>): Promise<LocalScanTasksResult<Output>> {
  const completed = new Map<DesktopInitScanCategory, { category: DesktopInitScanCategory; output: Output }>();
  const failures = new Map<DesktopInitScanCategory, LocalScanFailure>();
  const running = new Map<DesktopInitScanCategory, Attempt>();
  // Retries that were accepted but whose scans haven't all started. They block a second request,
  // and `stop` waits for them.
  const retries = new Map<DesktopInitScanCategory, Promise<void>>();
  // Attempts and retries that haven't settled yet. The batch can't end while one is left.
  const unsettled = new Set<Promise<void>>();
  /**
   * Aborted when a task rejects: after `signal` has aborted, or if an outcome couldn't be published. Ends all scans.
   */
  const teardown = new AbortController();
  let isOpen = true;

  // The attempts are only queued here. They begin in a later microtask, so the controls are
  // registered before the first `runCategory` call.
  for (const category of categories) start(category, false);
  const withdrawControls = registerActiveRetryHandler?.({ enqueueRetry, stop });
  // A loop, because a retry can add promises while `Promise.all` waits for the earlier ones. With
  // two scans, one stopped and repeated, a second round may be needed for the repeat. These
  // promises never reject, as `follow` catches their errors.
  while (unsettled.size) await Promise.all(unsettled);
  // There is no `await` between finding the set empty and closing, so no retry can slip in
  // between.
  close();
  teardown.signal.throwIfAborted();
  return { completed: inOrder(completed), failed: inOrder(failures) };

  function start(category: DesktopInitScanCategory, isRetry: boolean): void {
    const controller = new AbortController();
    // Postponed by a microtask so that `attempt` exists and is registered before `run` uses it.
    const attempt: Attempt = { controller, task: Promise.resolve().then(() => run(category, attempt, isRetry)) };
    running.set(category, attempt);
    // Without this, a retry that succeeds would still be listed as failed.
    failures.delete(category);
    follow(attempt.task);
  }

  async function run(category: DesktopInitScanCategory, attempt: Attempt, isRetry: boolean): Promise<void> {
    const stopped = attempt.controller.signal;
    const attemptSignal = signal ? AbortSignal.any([signal, stopped]) : stopped;
    // Doesn't remove a retry that has begun while this attempt still publishes its failure.
    const leave = () => running.get(category) === attempt && running.delete(category);
    try {
      // If the stop or abort came before the attempt began, the scan isn't started at all.
      attemptSignal.throwIfAborted();
      completed.set(category, { category, output: await runCategory(category, attemptSignal, isRetry) });
    } catch (cause) {
      // An aborted batch records no failure. The error goes on to `tearDown` instead.
      if (signal?.aborted) throw cause;
      // Whatever the scan threw after its own controller was aborted, the recorded error says that
      // it was stopped.
      const error = stopped.aborted ? createDesktopLocalScanStoppedError() : cause;
      failures.set(category, { category, error });
      // Comes before publishing, so the user can retry as soon as the failure is recorded. The
      // call in `finally` covers the other ways out.
      leave();
      await publishFailure(category, error);
    } finally {
      leave();
    }
  }

  // First waits for an accepted retry, since until that has started there is no attempt to abort.
  // Resolves after the failure has been published, and does nothing for a scan that isn't running.
  async function stop(category: DesktopInitScanCategory): Promise<void> {
    await retries.get(category);
    const attempt = running.get(category);
    attempt?.controller.abort(createDesktopLocalScanStoppedError());
    await attempt?.task;
  }

  // Checks all categories before it changes anything, so a request is accepted as a whole or not
  // at all. Up to the entry in `retries` it runs without an `await`, so two calls can't both be
  // accepted for the same scan.
  async function enqueueRetry(requested: readonly DesktopInitScanCategory[]): Promise<void> {
    signal?.throwIfAborted();
    teardown.signal.throwIfAborted();
    const targets = [...new Set(requested)];
    if (!targets.length) throw new Error("Choose a scan to retry.");
    for (const category of targets) {
      if (!isOpen || !categories.includes(category)) {
        throw new Error("Only active setup scan categories can be retried.");
      }
      if (running.has(category) || retries.has(category)) {
        throw new Error("Setup scan is already running for this category.");
      }
      const failure = failures.get(category);
      if (!failure || !isRetryableFailure(failure)) {
        throw new Error("Only interrupted or stopped scans can be retried.");
      }
    }
    // Postponed so that the categories are marked in `retries` before `publishRetry` is called.
    const retry = Promise.resolve().then(() => retryAll(targets));
    for (const category of targets) retries.set(category, retry);
    follow(retry);
    await retry;
  }

  async function retryAll(targets: readonly DesktopInitScanCategory[]): Promise<void> {
    try {
      await Promise.all(
        targets.map(async (category) => {
          await publishRetry(category);
          // The batch may have been aborted or torn down while the update was published. A scan
          // started then would be missed by the loop in `tearDown`.
          signal?.throwIfAborted();
          teardown.signal.throwIfAborted();
          start(category, true);
        }),
      );
    } finally {
      for (const category of targets) retries.delete(category);
    }
  }

  function follow(task: Promise<void>): void {
    // The error is handled before the promise leaves the set, so the main loop can't see an empty
    // set and miss a failure.
    const settled = task.catch(tearDown).finally(() => unsettled.delete(settled));
    unsettled.add(settled);
  }

  function tearDown(error: unknown): void {
    // The first error is the one that the batch rejects with; later ones are usually results of
    // the teardown.
    if (teardown.signal.aborted) return;
    teardown.abort(error);
    for (const { controller } of running.values()) controller.abort(error);
    close();
  }

  // Runs at the normal end and from `tearDown`, but withdraws the controls only once.
  function close(): void {
    if (isOpen) withdrawControls?.();
    isOpen = false;
  }

  // Maps keep the order in which scans ended, so this goes by `categories` instead and skips those
  // without an entry.
  function inOrder<Value>(values: ReadonlyMap<DesktopInitScanCategory, Value>): Value[] {
    return categories.flatMap((category) => values.get(category) ?? []);
  }
}
