/*
 * Connects the pages' requests about the selected machine to the desktop components that carry
 * them out. A handler first turns the page's value into a typed request and then passes it on, so
 * a bad value throws before the component is touched. Handlers that report no result wrap the
 * component's call in `done`. The agent sign-in has its own group of channels, because it answers
 * with an outcome object where the others throw.
 */
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import type { BridgeContext } from "../bridge-context.ts";
import { boolean, text } from "../checks.ts";
import { forgebayAgentChannels, forgebayChannels } from "../contract/forgebay.ts";
import { done } from "../done.ts";
import { normalizeDesktopOnboardingAgentAuthRefreshRequest } from "./agent-auth-requests.ts";
import {
  normalizeDesktopAgentAuthRefreshRequest,
  normalizeDesktopForgebayAlias,
  normalizeDesktopLocalhostOwnerRequest,
  normalizeDesktopLocalPreviewRuntimeContext,
  normalizeDesktopPortRuntimeContext,
  normalizeDesktopPortRuntimeContextOptions,
  normalizeDesktopRemotePort,
  normalizeDesktopSelectedForgebayState,
  normalizeDestroyedDesktopProjectCleanupRequest,
  requireLocalhostOwner,
} from "./forgebay-requests.ts";

export function serveForgebay({ components, documentOf, serve }: BridgeContext): void {
  const { agentAuth, applicationMenu, destroyedProjects, selectedAlias } = components;
  const { forwardedPorts, localhostOwner, localPreviews, mcpCallbackHolds, selectedPorts } = components;

  serve(forgebayChannels, {
    syncSelectedAlias: (value) => {
      // Checked once, before either component hears of it, so a bad value can't leave the
      // selection and the menu with different machines. The empty text goes to both as well, and
      // clears them.
      const alias = normalizeDesktopForgebayAlias(value);
      selectedAlias.setSelectedAlias(alias);
      applicationMenu.syncSelectedForgebayMenuAlias(alias);
      return true;
    },
    // A null from the check is passed on too: for a machine of another provider, the menu is told
    // that none is selected.
    setSelectedForgebayState: (state) =>
      done(applicationMenu.updateSelectedForgebayMenuState(normalizeDesktopSelectedForgebayState(state))),
    // Both arguments are checked before the component is called, the context first, so its error
    // wins if both are bad. A null context still takes its options along.
    setPortRuntimeContext: (context, options) =>
      done(
        selectedPorts.setSelectedPortRuntimeContext(
          normalizeDesktopPortRuntimeContext(context),
          normalizeDesktopPortRuntimeContextOptions(options),
        ),
      ),
    // Null is a valid request here and releases the owner, whereas the refresh below needs a real
    // owner and refuses null.
    setLocalhostOwner: (owner) => done(localhostOwner.setLocalhostOwner(normalizeDesktopLocalhostOwnerRequest(owner))),
    refreshLocalhostOwner: (owner) => localhostOwner.refreshLocalhostOwner(requireLocalhostOwner(owner)),
    // `mcpCallbackHolds` checks the request, and frees the port when the page that asked navigates or closes.
    holdMcpCallbackPort: (request, { sender }) => mcpCallbackHolds.hold(request, { sender }),
    releaseMcpCallbackPort: (holdId) => done(mcpCallbackHolds.release(text(holdId, "Invalid MCP callback hold."))),
    setLocalPreviewRuntimeContext: (context) =>
      done(localPreviews.setSelectedRuntimeContext(normalizeDesktopLocalPreviewRuntimeContext(context))),
    approveAlternatePort: (port) => done(forwardedPorts.approveAlternatePort(normalizeDesktopRemotePort(port))),
    unpinAlternatePort: (port) => done(forwardedPorts.unpinAlternatePort(normalizeDesktopRemotePort(port))),
    // The value must be a real boolean. Without the check, the text "false" would count as true
    // and switch the preview on.
    setLocalPreviewEnabled: (enabled) =>
      done(
        boolean(enabled, "Local preview enabled state must be a boolean.")
          ? localPreviews.enableSelected()
          : localPreviews.disableSelected(),
      ),
    setLocalPreviewWakeOnRequest: (enabled) =>
      done(
        localPreviews.setSelectedWakeOnRequest(
          boolean(enabled, "Local preview wake-on-request state must be a boolean."),
        ),
      ),
    removeLocalPreviewExecutionInstance: (id) =>
      localPreviews.removeExecutionInstance(text(id, "Local preview execution identity is required.")),
    cleanupDestroyedProject: (request) =>
      destroyedProjects.cleanupDestroyedDesktopProject(normalizeDestroyedDesktopProjectCleanupRequest(request)),
    getPortState: () => selectedPorts.getSelectedPortState(),
  });

  serve(forgebayAgentChannels, {
    refreshAgentAuth: async (query, { sender }) => {
      // The checks are inside the `try` as well, so a bad request and a failed sign-in both reach
      // the page as `{ ok: false, error }`, with the message intact.
      try {
        // Ignores the machine's alias: the sign-in is for the whole account.
        const { agent } = normalizeDesktopAgentAuthRefreshRequest(query);
        // Fills in what the page didn't choose: `{ agent: "codex" }` comes back with the method
        // "browser" and a null API key.
        const request = normalizeDesktopOnboardingAgentAuthRefreshRequest({ agent });
        // `askedBy` ties the sign-in to the document that asked, not just to its window. The
        // result is awaited for its failure alone, and otherwise dropped.
        await agentAuth.refreshDesktopAgentAuth({ ...request, askedBy: documentOf(sender) });
        return { ok: true };
      } catch (error) {
        return { ok: false, error: errorMessage(error) };
      }
    },
  });
}
