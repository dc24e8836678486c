import { DESKTOP_BRIDGE_CONTRACT_VERSION } from "@orvane/compatibility/desktop-compatibility";

/** What the web application's page learns about the client that shows it, which may be older or newer than the page. */
export interface DesktopRuntimeCompatibility {
  appVersion: string | null;
  bridgeContractVersion: number;
}

export function getDesktopRuntimeCompatibility(app: { getVersion?(): string }): DesktopRuntimeCompatibility {
  return {
    appVersion: app.getVersion?.()?.trim() || null,
    bridgeContractVersion: DESKTOP_BRIDGE_CONTRACT_VERSION,
  };
}
