/*
 * Serves the onboarding wizard's channels and those for signing agents in. The wizard's handlers
 * check what the page sent and pass it to the component responsible, so their errors fail the
 * request. Refreshing and acquiring credentials both go through signIn, which checks the query,
 * runs the sign-in with a way to send progress, and wraps the result or the error message as a
 * value. Failures there are also handed to crash reporting before the page gets its answer.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { DesktopAgentAuthProgressEvent } from "../../agent-auth/codex/desktop-agent-auth-progress-event.ts";
import type { IpcInvokeEvent } from "../../platform/web-contents.ts";
import { normalizeDesktopOnboardingState } from "../../settings/onboarding-state.ts";
import type { BridgeContext } from "../bridge-context.ts";
import {
  agentAuthChannels,
  type DesktopOnboardingAgentAuthAcquisitionRequest,
  type DesktopOnboardingAgentAuthRefreshRequest,
  type Outcome,
  onboardingChannels,
} from "../contract/onboarding.ts";
import { captureDesktopBrowserAgentAuthFailure } from "./agent-auth-report.ts";
import {
  normalizeDesktopCodingAgentPreference,
  normalizeDesktopOnboardingAgentAuthAcquisitionRequest,
  normalizeDesktopOnboardingAgentAuthAcquisitionResult,
  normalizeDesktopOnboardingAgentAuthRefreshRequest,
  normalizeDesktopOnboardingAgentDisconnectRequest,
} from "./agent-auth-requests.ts";
import {
  normalizeDesktopProjectAliasValidationRequest,
  normalizeDesktopProjectDirectoryValidationRequest,
} from "./project-requests.ts";

export function serveOnboarding({ components, documentOf, platform, sendEvent, serve, testing }: BridgeContext): void {
  const { agentAuth, controlPlaneClient, crashReporting, onboardingStore, projectSelection } = components;

  serve(onboardingChannels, {
    getAgentStatus: () => agentAuth.getDesktopOnboardingAgentStatus(),
    setCodingAgentPreference: (preference) =>
      controlPlaneClient.storeViewerCodingAgentPreference(normalizeDesktopCodingAgentPreference(preference)),
    disconnectAgentAuth: (request) =>
      agentAuth.disconnectDesktopAgentAuth(normalizeDesktopOnboardingAgentDisconnectRequest(request)),
    getWizardState: () => onboardingStore.getState(),
    setWizardState: (state) => onboardingStore.setState(normalizeDesktopOnboardingState(state)),
    clearWizardState: () => onboardingStore.clearState(),
    // The dialog's parent window is found from the page that asks, so a page can't name another
    // window in its request.
    pickProjectDirectory: ({ sender }) =>
      projectSelection.pickProjectDirectory({
        parentWindow: platform.BrowserWindow.fromWebContents(sender),
        selectedPath: testing.takeProjectDirectory(),
      }),
    listInProgressSetups: () => projectSelection.listInProgressSetups(),
    validateProjectDirectory: (request) =>
      projectSelection.validateProjectDirectory(normalizeDesktopProjectDirectoryValidationRequest(request)),
    validateProjectAlias: (request) =>
      projectSelection.validateProjectAlias(normalizeDesktopProjectAliasValidationRequest(request)),
  });

  serve(agentAuthChannels, {
    refresh: (query, event) =>
      signIn(event, normalizeDesktopOnboardingAgentAuthRefreshRequest, query, (request) =>
        agentAuth.refreshDesktopAgentAuth(request),
      ),
    // The result is checked inside the run, so incomplete credentials take the same path as a
    // failed sign-in and come back as an error value.
    acquire: (query, event) =>
      signIn(event, normalizeDesktopOnboardingAgentAuthAcquisitionRequest, query, async (request) =>
        normalizeDesktopOnboardingAgentAuthAcquisitionResult(await agentAuth.acquireDesktopAgentAuth(request)),
      ),
    // Runs outside signIn: an unknown agent or a failed cancellation fails the request itself. It
    // needs only the agent, so it shares the check of a disconnect.
    cancel: (request) => agentAuth.cancelDesktopAgentAuth(normalizeDesktopOnboardingAgentDisconnectRequest(request)),
  });

  /** Never fails: an invalid query and a failed sign-in both come back as values. */
  async function signIn<
    Request extends DesktopOnboardingAgentAuthAcquisitionRequest | DesktopOnboardingAgentAuthRefreshRequest,
    Value,
  >(
    { sender }: IpcInvokeEvent,
    normalize: (query: unknown) => Request,
    query: unknown,
    run: (
      request: Request & { askedBy: number; onProgress(event: DesktopAgentAuthProgressEvent): void },
    ) => Promise<Value>,
  ): Promise<Outcome<Value>> {
    // Stays null when the query itself is refused. Declared outside the try so that the catch can
    // pass on what was known about the sign-in.
    let request: Request | null = null;
    try {
      request = normalize(query);
      const onProgress = (progress: DesktopAgentAuthProgressEvent) => {
        // Goes to the page that started this sign-in, not to others that may be open.
        sendEvent(sender, agentAuthChannels.progress, progress);
      };
      // The await keeps a rejected run inside the try. The two added fields come after the spread,
      // so nothing in the request can replace them.
      return { ok: true, value: await run({ ...request, askedBy: documentOf(sender), onProgress }) };
    } catch (error) {
      captureDesktopBrowserAgentAuthFailure(crashReporting, error, request);
      // Only the message crosses to the page, where refreshAgentAuth and acquireAgentAuth turn it
      // back into a rejection.
      return { ok: false, error: errorMessage(error) };
    }
  }
}
