import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";

/** Ends the run when the process that it belongs to has gone, which may have had no time to say so. */
export function endWithOwner(pid: number, end: () => void): void {
  const timer = setInterval(() => {
    if (isProcessRunning(pid)) return;
    clearInterval(timer);
    end();
  }, 1_000).unref();
}
