import type { ScanExecution } from "@orvane/init-prep/scans/scan-runner";

/** Messages for users, where an error's own message is clear only to developers. */
const MEANINGS: readonly (readonly [message: RegExp, meaning: string])[] = [
  [/no space left on device/i, "This computer’s disk is full. Free some space, then try again."],
  [
    /^Desktop control plane auth is missing|^Control plane request failed: 401 /,
    "You’re signed out of Orvane. Sign in, then try again.",
  ],
  [/^Codex scan failed: .*429 Too Many Requests/, "Codex takes no more requests for now. Try again in a few minutes."],
  [/^spawn .* ENOENT$/, "The project’s folder isn’t there any more. Put it back, then try again."],
  // Linux limits the length of a single argument.
  [/^spawn E2BIG$/, "You wrote more than a scan can take. Shorten it, then scan again."],
  // The realtime client adds the call's name to the service's error messages.
  [/^\[CONVEX /, "Orvane’s service couldn’t answer. Try again in a moment."],
  [/timed out after \d+ms|^fetch failed/, "Orvane can’t be reached. Check your connection, then try again."],
];

const REFUSED_SIGN_IN = /^Codex scan failed: .*(?:401 Unauthorized|sign in again)/i;
const REFUSED_SIGN_IN_MEANING: Readonly<Record<ScanExecution["executionPath"], string>> = {
  direct: "Codex no longer accepts your sign-in. Sign in to Codex again, then try again.",
  proxy: "The scans’ pass to Codex has expired. Try again to get a new one.",
};

/** Adds the `userMessage` that pages show instead of the error's own message, unless that is plain enough. */
export function explainScanFailure(error: unknown, executionPath: ScanExecution["executionPath"] = "direct"): unknown {
  if (!(error instanceof Error) || "userMessage" in error) return error;
  const { message } = error;
  const userMessage = REFUSED_SIGN_IN.test(message)
    ? REFUSED_SIGN_IN_MEANING[executionPath]
    : MEANINGS.find(([pattern]) => pattern.test(message))?.[1];
  return userMessage ? Object.assign(error, { userMessage }) : error;
}
