import { isProcessRunning } from "@orvane/forgebay-core/is-process-running";

/** Ends the run when its owner process is gone. A killed owner can't do that itself. */
export function endWithOwner(pid: number, end: () => void): void {
  const timer = setInterval(() => {
    if (isProcessRunning(pid)) return;
    clearInterval(timer);
    end();
  }, 1_000).unref();
}
