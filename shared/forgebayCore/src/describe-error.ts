/** An error as the log shows it: its stack, else its message; anything else as text. */
export function describeError(error: unknown): string {
  return error instanceof Error ? error.stack || error.message : String(error);
}

export function errorMessage(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}
