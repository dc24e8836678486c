/**
 * Options for a Node program in a group of its own that end it with this process: one that is killed can't do it itself.
 * Windows keeps the parent's id.
 */
export function endWithParent(): string[] {
  const watch = `setInterval(() => process.ppid === ${process.pid} || process.kill(0, "SIGTERM"), 500).unref()`;
  return [`--import=data:text/javascript,${encodeURIComponent(watch)}`];
}
