import { describeError } from "@orvane/forgebay-core/describe-error";
import { LOG_TAG } from "./log-tag.ts";
import { type QuitLog, roundDurationMs } from "./quit-log.ts";

/** One component's clean-up step. If `run` returns a promise, the quit doesn't wait for it. */
export interface CleanUpStep {
  /** The name that the log gives the step. */
  readonly step: string;
  run(): unknown;
}

/** For this step, the log shows when its promise resolves; for the others, how long `run` took to return. */
const FOLLOWED_STEP = "desktopControlPlaneClient.close";

/** Runs every step once, in order. A step that fails is logged and the next one follows. */
export function runCleanUp(steps: readonly CleanUpStep[], log: QuitLog, now: () => number): void {
  for (const { step, run } of steps) {
    const isFollowed = step === FOLLOWED_STEP;
    const startedAt = now();
    const report = (level: "error" | "info", text: string, fields: Record<string, unknown>) =>
      console[level](LOG_TAG, text, {
        durationMs: roundDurationMs(now() - startedAt),
        ...fields,
        step,
        ...log.getQuitLogContext(),
      });
    const failed = (error: unknown) => report("error", "quit cleanup step failed", { error: describeError(error) });
    try {
      const result = run();
      if (result instanceof Promise) {
        result.then(() => isFollowed && report("info", "quit cleanup step", { status: "resolved" }), failed);
      }
      if (!isFollowed) report("info", "quit cleanup step", {});
    } catch (error) {
      failed(error);
    }
  }
}
