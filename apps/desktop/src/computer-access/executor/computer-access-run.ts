/** What the agent gets back from its command. */
export interface ComputerAccessRunResult {
  kind: "run";
  /** Null when a signal ended the shell. */
  exitCode: number | null;
  signal: string | null;
  stdout: string;
  stderr: string;
  truncated: boolean;
  outputBytes: number;
  /** Where the service keeps the full output, if `stdout` and `stderr` don't have all of it. */
  outputStorageId: string | null;
  durationMs: number;
}

export type RunOutcome =
  | { outcome: "completed" | "stopped"; fullOutput: Buffer | null; result: ComputerAccessRunResult }
  /** Stopped before it began. */
  | { outcome: "stopped"; fullOutput: null; result: null }
  | { outcome: "failed"; failureReason: "spawn_failed"; fullOutput: null; result: null };
