/*
 * Adds sign-in calls and a progress relay to the plain onboarding channels. One listener,
 * registered at creation, fills `latest` and informs the page's subscribers. Refresh and
 * acquisition clear `latest` when they settle, a cancellation when it is confirmed, and a new
 * subscriber is told whatever is still there.
 */
import type { DesktopAgentAuthProgressEvent } from "../../agent-auth/codex/desktop-agent-auth-progress-event.ts";
import { fieldOf } from "../contract/event-readers.ts";
import {
  type AgentAuthAcquisitionQuery,
  type AgentAuthRefreshQuery,
  agentAuthChannels,
  type DesktopOnboardingAgentAuthAcquisitionResult,
  onboardingChannels,
} from "../contract/onboarding.ts";
import { createSubscriptions, isListener, neverSubscribed, tell, type Unsubscribe } from "./listeners.ts";
import { type PageIpc, pageObject } from "./page-object.ts";
import { carriedValue, unwrap } from "./unwrap.ts";

type ProgressListener = (event: DesktopAgentAuthProgressEvent) => void;

/** Keeps the latest progress of a Codex sign-in, so that a view opened meanwhile can show its link or code. */
export function createDesktopOnboarding(ipc: PageIpc) {
  const lines = pageObject(agentAuthChannels, ipc);
  const listeners = createSubscriptions<ProgressListener>();
  let latest: { event: DesktopAgentAuthProgressEvent } | null = null;

  lines.progress((event) => {
    // Stored before the listeners are called: if one of them subscribes another view, that view
    // gets this event as its replay, since the loop runs over a copy without it.
    latest = { event };
    for (const { listener } of listeners.current()) tell(listener, event);
  });

  return {
    ...pageObject(onboardingChannels, ipc),
    refreshAgentAuth,
    acquireAgentAuth,
    cancelAgentAuth,
    subscribeAgentAuthEvent,
  };

  async function refreshAgentAuth(request: AgentAuthRefreshQuery): Promise<unknown> {
    try {
      const invalid = "Desktop onboarding agent auth refresh returned an invalid response.";
      // The `await` must stay inside the `try`; otherwise `finally` would forget the code while
      // the user still needs it.
      return unwrap(await lines.refresh(request), carriedValue, invalid);
    } finally {
      forgetCodexProgress(request);
    }
  }

  async function acquireAgentAuth(
    request: AgentAuthAcquisitionQuery,
  ): Promise<DesktopOnboardingAgentAuthAcquisitionResult> {
    try {
      const invalid = "Desktop agent auth returned an invalid response.";
      const value = unwrap(await lines.acquire(request), carriedValue, invalid);
      return value as DesktopOnboardingAgentAuthAcquisitionResult;
    } finally {
      // Also runs if the request rejects or `unwrap` throws, so a failed sign-in leaves no old
      // code behind.
      forgetCodexProgress(request);
    }
  }

  async function cancelAgentAuth(request: { agent: "claude" | "codex" }): Promise<{ canceled: boolean }> {
    const answer = await lines.cancel(request);
    // With `canceled: false` the sign-in may still be going on, so its code stays.
    if (fieldOf(answer, "canceled") === true) forgetCodexProgress(request);
    return answer;
  }

  function subscribeAgentAuthEvent(listener: ProgressListener): Unsubscribe {
    if (!isListener(listener)) return neverSubscribed;
    const unsubscribe = listeners.add(listener, undefined);
    if (latest) tell(listener, latest.event);
    return unsubscribe;
  }

  /** Only Codex sign-ins report progress. */
  function forgetCodexProgress(request: unknown): void {
    // The end of a "claude" request must not erase a Codex code still on show.
    if (fieldOf(request, "agent") === "codex") latest = null;
  }
}
