/*
 * Joins the passkey executor to the passkey broker: the executor supplies the functions that
 * authenticate and ask for consent, and the broker gets them as callbacks. The broker's questions
 * about whether forwarding is on, and whether to ask, are answered from the app's browser
 * settings. The answer to that prompt is saved in the same settings and then broadcast to the
 * windows.
 */
import { createDesktopPasskeyBroker } from "../passkeys/broker/create-desktop-passkey-broker.ts";
import { createDesktopPasskeyExecutor } from "../passkeys/executor/create-desktop-passkey-executor.ts";
import type { Platform } from "../platform/platform.ts";
import { issueDesktopManagedDaemonControlGrant } from "../service-client/managed-daemon-grant.ts";
import type { DesktopSettings } from "../settings/desktop-settings.ts";
import type { SettingsRuntime } from "../settings/settings-runtime.ts";
import { applyDesktopSettingsPatch } from "../settings/settings-state.ts";
import type { WindowAccess } from "../windows/window-access.ts";
import type { Accounts } from "./create-accounts.ts";
import type { RuntimePart } from "./runtime-parts.ts";

export interface PasskeysDeps extends Pick<WindowAccess, "getMainWindow" | "getWindowRuntime"> {
  accounts: Pick<Accounts, "controlPlaneClient">;
  platform: Pick<Platform, "BrowserWindow" | "nativeTheme" | "session">;
  settings: Pick<SettingsRuntime, "buildDesktopSettingsState" | "saveDesktopSettings">;
}

/** Lets sites in a machine's browser use this computer's passkeys, once the person agrees. */
export function createPasskeys({ accounts, getMainWindow, getWindowRuntime, platform, settings }: PasskeysDeps) {
  const log = (line: string) => console.info(`[desktop-passkeys] ${line}`);
  const { authenticate, confirmEnable } = createDesktopPasskeyExecutor({
    BrowserWindow: platform.BrowserWindow,
    getParentWindow: getMainWindow,
    isDark: () => platform.nativeTheme.shouldUseDarkColors,
    log,
    session: platform.session,
  });
  // Reads the settings anew for each question, so a choice saved while the app runs counts the
  // next time the broker asks.
  const readChoice = () => settings.buildDesktopSettingsState().settings.app.browser;
  const broker = createDesktopPasskeyBroker({
    confirmEnable,
    executePrompt: authenticate,
    isEnabled: () => readChoice().passkeyForwarding,
    issueGrant: (grant) =>
      issueDesktopManagedDaemonControlGrant({ controlPlaneClient: accounts.controlPlaneClient, ...grant }),
    log,
    async rememberEnablePromptDecision({ enabled }) {
      // The save has to finish before the broadcast, or windows could be told of the old choice.
      // If it fails, nothing is broadcast and the broker gets the rejection.
      await rememberPasskeyChoice(settings, enabled);
      getWindowRuntime().broadcastDesktopSettingsState();
    },
    shouldPromptToEnable: () => !readChoice().passkeyForwardingPrompted,
  });
  return {
    refreshPasskeys: broker.refresh,
    part: {
      bridge: { passkeyBroker: broker },
      atQuit: { "desktopPasskeyBroker.dispose": broker.dispose },
    } satisfies RuntimePart,
  };
}

/** Saves whether the user has agreed to passkeys, and keeps other settings that are being saved at the same time. */
export function rememberPasskeyChoice(
  { saveDesktopSettings }: Pick<SettingsRuntime, "saveDesktopSettings">,
  enabled: boolean,
) {
  // Works on the settings passed in at the time of saving, not on a copy read when the prompt
  // opened, which could undo a change made while it was showing.
  return saveDesktopSettings((latest: DesktopSettings) => {
    // A refusal doesn't turn passkeys off again if the user has turned them on in the settings meanwhile.
    const passkeyForwarding = enabled || latest.app.browser.passkeyForwarding;
    // A refusal (`enabled` false) with forwarding already on gives true; with forwarding off it
    // gives false. Either way the prompt counts as shown, so `shouldPromptToEnable` answers false
    // from then on.
    const values = { passkeyForwarding, passkeyForwardingPrompted: true };
    return applyDesktopSettingsPatch(latest, { section: "appBrowser", values });
  });
}
