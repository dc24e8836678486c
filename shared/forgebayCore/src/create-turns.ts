export interface Turns {
  /** Runs the step after those asked for before it. A failure is its caller's to report; the next step runs all the same. */
  take<Result>(step: () => Promise<Result> | Result): Promise<Result>;
  /** Resolves when everything asked for so far has ended, well or not. */
  whenIdle(): Promise<void>;
}

/** One thing after the other: for changes of a file or a state that must build on each other. */
export function createTurns(): Turns {
  let last: Promise<unknown> = Promise.resolve();
  return {
    take(step) {
      const turn = last.then(step);
      // Without what the step gave, which would stay in memory until the next one.
      last = turn.then(
        () => {},
        () => {},
      );
      return turn;
    },
    whenIdle: async () => void (await last),
  };
}
