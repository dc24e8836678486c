/**
 * Writes changes in order. Changes that come during a write go into the next one together, so that frequent updates
 * don't pile up before a slow disk. After a failure nothing more is written, and all promises reject.
 */
export function createQueuedChanges<Change>(write: (changes: Change[]) => Promise<unknown>) {
  const waiting: Change[] = [];
  let isWriteDue = false;
  let last: Promise<void> = Promise.resolve();
  return {
    /** Resolves when the changes are written, but needn't be awaited. Without changes, `write` gets an empty list. */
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
