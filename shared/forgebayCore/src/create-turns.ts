export interface Turns {
  /**
   * Runs the step after all earlier ones. If it fails, only its caller gets the error, and the next step still runs.
   */
  take<Result>(step: () => Promise<Result> | Result): Promise<Result>;
  /** Resolves when all steps so far have ended, even if they failed. */
  whenIdle(): Promise<void>;
}

/** Runs steps one after the other, for changes of a file or a state that must build on each other. */
export function createTurns(): Turns {
  let last: Promise<unknown> = Promise.resolve();
  return {
    take(step) {
      const turn = last.then(step);
      // Drops the step's result, which would otherwise stay in memory until the next step.
      last = turn.then(
        () => {},
        () => {},
      );
      return turn;
    },
    whenIdle: async () => void (await last),
  };
}
