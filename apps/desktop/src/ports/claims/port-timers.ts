export interface PortTimer {
  cancel(): void;
}

/** The timers of the forwarded ports, which tests replace. */
export interface PortTimers {
  after(delayMs: number, run: () => void): PortTimer;
  every(intervalMs: number, run: () => void): PortTimer;
}

/** These timers don't keep the process alive. */
export const systemPortTimers: PortTimers = {
  after(delayMs, run) {
    const timer = setTimeout(run, delayMs).unref();
    return { cancel: () => clearTimeout(timer) };
  },
  every(intervalMs, run) {
    const timer = setInterval(run, intervalMs).unref();
    return { cancel: () => clearInterval(timer) };
  },
};
