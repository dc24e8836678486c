/** The error of a canceled sign-in of a coding agent. Callers recognise it by its name. */
export function createDesktopAgentAuthCanceledError(): Error {
  const error = new Error("Desktop agent authentication canceled.");
  error.name = "AbortError";
  return error;
}

export function throwIfDesktopAgentAuthCanceled(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw createDesktopAgentAuthCanceledError();
}

/** Also true for other cancellations, such as those by Node. */
export function isDesktopAgentAuthCanceledError(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}
