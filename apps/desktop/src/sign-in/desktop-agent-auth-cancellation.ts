/** Ends a sign-in of a coding agent that was canceled. Callers know it by its name. */
export function createDesktopAgentAuthCanceledError(): Error {
  const error = new Error("Desktop agent authentication canceled.");
  error.name = "AbortError";
  return error;
}

export function throwIfDesktopAgentAuthCanceled(signal: AbortSignal | null | undefined): void {
  if (signal?.aborted) throw createDesktopAgentAuthCanceledError();
}

/** True for cancellations by anyone, the system's own included. */
export function isDesktopAgentAuthCanceledError(error: unknown): boolean {
  return error instanceof Error && error.name === "AbortError";
}
