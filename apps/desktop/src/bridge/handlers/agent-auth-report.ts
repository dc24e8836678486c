/*
 * Builds and sends a crash report for a failed browser sign-in from the agent, the method, an
 * error code and a stage. Other methods and cancellations are filtered out first.
 */
import { DesktopClaudeOauthError } from "../../agent-auth/claude/desktop-claude-oauth-error.ts";
import { isDesktopAgentAuthCanceledError } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import type { Components } from "../components/components.ts";
import type {
  DesktopOnboardingAgentAuthAcquisitionRequest,
  DesktopOnboardingAgentAuthRefreshRequest,
} from "../contract/onboarding.ts";

/**
 * Reports a browser sign-in that failed without being cancelled. The report leaves out the error itself, whose text may
 * hold what the user or the provider sent.
 */
export function captureDesktopBrowserAgentAuthFailure(
  { captureException }: Components["crashReporting"],
  error: unknown,
  request: DesktopOnboardingAgentAuthAcquisitionRequest | DesktopOnboardingAgentAuthRefreshRequest | null,
): void {
  // A null request also ends here, because it has no method to compare.
  if (request?.method !== "browser" || isDesktopAgentAuthCanceledError(error)) return;
  const { agent, method } = request;
  // Only a `DesktopClaudeOauthError` supplies its own code and stage; any other error counts as
  // "unknown" at "provider_auth".
  const { code: errorCode, stage } =
    error instanceof DesktopClaudeOauthError ? error : { code: "unknown", stage: "provider_auth" };

  // The message is the same for all failures of one agent, so the error's name carries the code
  // that tells them apart.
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
