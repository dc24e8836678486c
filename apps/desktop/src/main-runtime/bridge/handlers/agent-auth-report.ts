import type { Components } from "../components/components.ts";
import { fieldOf } from "../contract/event-readers.ts";
import type {
  DesktopOnboardingAgentAuthAcquisitionRequest,
  DesktopOnboardingAgentAuthRefreshRequest,
} from "../contract/onboarding.ts";

/** The codes and stages of a failed Claude sign-in that may go into a report. */
const CLAUDE_ERROR_CODES: readonly unknown[] = [
  "browser_open_failed",
  "callback_missing_code",
  "callback_server_closed",
  "callback_server_failed",
  "callback_state_mismatch",
  "token_exchange_failed",
  "token_response_invalid",
];
const CLAUDE_ERROR_STAGES: readonly unknown[] = [
  "browser_open",
  "callback",
  "callback_listener",
  "callback_server",
  "callback_wait",
  "flow",
  "token_exchange",
  "token_response",
];

/**
 * Reports a browser sign-in that failed for another reason than being cancelled. The error itself stays here: its text
 * may hold what the user or the provider sent.
 */
export function captureDesktopBrowserAgentAuthFailure(
  { captureException }: Components["crashReporting"],
  error: unknown,
  request: DesktopOnboardingAgentAuthAcquisitionRequest | DesktopOnboardingAgentAuthRefreshRequest | null,
): void {
  if (request?.method !== "browser" || isCancellation(error)) return;
  const { agent, method } = request;
  const isClaudeError =
    CLAUDE_ERROR_CODES.includes(fieldOf(error, "code")) && CLAUDE_ERROR_STAGES.includes(fieldOf(error, "stage"));
  const errorCode = isClaudeError ? String(fieldOf(error, "code")) : "unknown";
  const stage = isClaudeError ? String(fieldOf(error, "stage")) : "provider_auth";

  const report = new Error(`${agent === "claude" ? "Claude" : "Codex"} browser authentication failed.`);
  report.name = errorCode;
  captureException(report, {
    tags: {
      desktop_agent: agent,
      desktop_agent_auth_method: method,
      desktop_oauth_error_code: errorCode,
      desktop_oauth_stage: stage,
      desktop_sentry_source: "desktop_agent_browser_auth",
    },
    contexts: { desktop_agent_auth: { agent, errorCode, method, stage } },
  });
}

function isCancellation(error: unknown): boolean {
  return fieldOf(error, "name") === "AbortError";
}
