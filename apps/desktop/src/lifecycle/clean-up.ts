import { describeError } from "@orvane/forgebay-core/describe-error";
import { LOG_TAG } from "./log-tag.ts";
import { type QuitLog, roundDurationMs } from "./quit-log.ts";

/** One component's part in the clean-up. A promise that it returns is started and never waited for. */
export interface CleanUpStep {
  /** The name that the log gives the step. */
  readonly step: string;
  run(): unknown;
}

/** The log tells how this one ends, where it tells of the others how long they took to start. */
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
