/*
 * Joins several groups of channels into one shell object and adds subscriptions that need more
 * than one channel. User activity combines a change event with a single request for the state,
 * while a settings subscription also reports to the main process whether the page is ready.
 */
import { awsIdentityCenterChannels, googleCloudChannels, mcpChannels } from "../contract/integrations.ts";
import { settingsNavigationChannels } from "../contract/settings.ts";
import { shellChannels, shellExchanges, type UserActivityState } from "../contract/shell.ts";
import { answerFlushBeforeClose } from "./flush-before-close.ts";
import { isListener, neverSubscribed, tell, type Unsubscribe } from "./listeners.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

export function createDesktopShell(ipc: PageIpc) {
  const lines = pageObject(shellExchanges, ipc);
  const settingsNavigation = pageObject(settingsNavigationChannels, ipc);
  return {
    ...pageObject({ ...shellChannels, ...mcpChannels, ...awsIdentityCenterChannels, ...googleCloudChannels }, ipc),
    ...answerFlushBeforeClose(ipc),
    subscribeUserActivity,
    subscribeSettingsRequested,
  };

  /** Calls the listener with the current state first, then with every change. */
  function subscribeUserActivity(listener: (state: UserActivityState) => void): Unsubscribe {
    if (!isListener(listener)) return neverSubscribed;
    // Removing the channel listener can't recall the state request already sent, so this flag
    // silences a late answer.
    let open = true;
    const hear = (state: UserActivityState) => {
      if (open) tell(listener, state);
    };
    // Registered before the state is requested, so that a change during the wait is heard.
    const unsubscribe = lines.userActivityChanged(hear);
    lines.getUserActivityState().then(
      (answer) => {
        // Uses the event's own reader, so that listeners get the same shape from both sources and
        // an unreadable answer is dropped.
        const heard = shellExchanges.userActivityChanged.read(answer);
        if (heard) hear(...heard);
      },
      () => {},
    );
    return () => {
      open = false;
      unsubscribe();
    };
  }

  /** While a page listens, settings open in its own dialog instead of the settings window. */
  function subscribeSettingsRequested(listener: (request: { section: string | null }) => void): Unsubscribe {
    const unsubscribe = lines.settingsRequested(listener);
    // Reported once the listener is in place; earlier, a settings request could arrive with nobody
    // to hear it.
    settingsNavigation.reportReady(true);
    return () => {
      unsubscribe();
      settingsNavigation.reportReady(false);
    };
  }
}
