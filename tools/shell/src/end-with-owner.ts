/** Ends the run when the process that it belongs to has gone, which may have had no time to say so. */
export function endWithOwner(pid: number, end: () => void): void {
  const timer = setInterval(() => {
    if (isAlive(pid)) return;
    clearInterval(timer);
    end();
  }, 1_000).unref();
}

function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0);
  } catch {
    return false;
  }
}
