/**
 * Node options for a program in a process group of its own. They end the program once this process is gone, even if
 * this process was killed. Without effect on Windows, where a program's parent id stays the same.
 */
export function endWithParent(): string[] {
  const watch = `setInterval(() => process.ppid === ${process.pid} || process.kill(0, "SIGTERM"), 500).unref();`;
  // A launcher that replaces itself with another program would remove this watch. Without `execve`, it can't.
  const script = `process.execve = undefined; ${watch}`;
  return [`--import=data:text/javascript,${encodeURIComponent(script)}`];
}
