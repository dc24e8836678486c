/**
 * Writes changes down in their order. Those that come while a write runs go into the next one together, so that a quick
 * teller doesn't wait for a slow disk. After a failure nothing more is written, and whoever waits hears of it.
 */
export function createQueuedChanges<Change>(write: (changes: Change[]) => Promise<unknown>) {
  const waiting: Change[] = [];
  let isWriteDue = false;
  let last: Promise<void> = Promise.resolve();
  return {
    /** Resolves when the changes are written; nobody has to wait for that. Without any, it only writes. */
    add(...changes: Change[]): Promise<void> {
      waiting.push(...changes);
      if (!isWriteDue) {
        isWriteDue = true;
        last = last.then(async () => {
          isWriteDue = false;
          await write(waiting.splice(0));
        });
        last.catch(() => {});
      }
      return last;
    },
    /** Resolves when everything so far is written. */
    whenWritten: () => last,
  };
}
