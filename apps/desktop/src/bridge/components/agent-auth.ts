/*
 * Gives each sign-in operation of the coding agents a fallback for a client that has no such
 * component. Refresh, acquisition, cancellation and disconnect throw their message during the call
 * itself, before there is any promise. The status query answers with null in each field instead,
 * so a page can still ask for it. That answer is one shared object, so callers must not change it.
 */
import type { DesktopAgentAuthProgressEvent } from "../../agent-auth/codex/desktop-agent-auth-progress-event.ts";
import type {
  Agent,
  DesktopOnboardingAgentAuthAcquisitionRequest,
  DesktopOnboardingAgentAuthRefreshRequest,
  DesktopOnboardingAgentStatus,
} from "../contract/onboarding.ts";
import { answering, missing } from "./operation.ts";

/**
 * Joined to the refresh and acquisition requests; cancelling and disconnecting name only the
 * agent.
 */
interface Asker {
  /** The number of the page's document. A request from a new document restarts the sign-in instead of joining it. */
  askedBy: number;
  /**
   * Optional, so an implementation must check for it before reporting progress.
   */
  onProgress?(event: DesktopAgentAuthProgressEvent): void;
}

/** Sign-ins of the coding agents. */
export const agentAuth = {
  refreshDesktopAgentAuth: missing<(request: DesktopOnboardingAgentAuthRefreshRequest & Asker) => Promise<unknown>>(
    "Desktop agent auth refresh unavailable.",
  ),
  acquireDesktopAgentAuth: missing<(request: DesktopOnboardingAgentAuthAcquisitionRequest & Asker) => Promise<unknown>>(
    "Desktop agent auth acquisition unavailable.",
  ),
  cancelDesktopAgentAuth: missing<(request: { agent: Agent }) => Promise<{ canceled: boolean }>>(
    "Desktop onboarding agent cancellation unavailable.",
  ),
  disconnectDesktopAgentAuth: missing<(request: { agent: Agent }) => Promise<{ ok: true }>>(
    "Desktop onboarding agent disconnect unavailable.",
  ),
  getDesktopOnboardingAgentStatus: answering<() => Promise<DesktopOnboardingAgentStatus>>({
    claude: null,
    codex: null,
    codingAgents: null,
    codingAgentsUpdatedAt: null,
    hosting: null,
  }),
};
