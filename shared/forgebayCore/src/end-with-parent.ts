/**
 * Options for a Node program in a group of its own that end it with this process: one that is killed can't do it itself.
 * Windows keeps the parent's id.
 */
export function endWithParent(): string[] {
  const watch = `setInterval(() => process.ppid === ${process.pid} || process.kill(0, "SIGTERM"), 500).unref();`;
  // A launcher that puts another program in its own place would put it in that of the watch, too.
  const script = `process.execve = undefined; ${watch}`;
  return [`--import=data:text/javascript,${encodeURIComponent(script)}`];
}
