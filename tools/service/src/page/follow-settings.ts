import { client, type DesktopSettingsState } from "./client.ts";
import type { PageState } from "./state.ts";

/** Does what the client's settings say of the workbench: at once, or for the layout when the page starts. */
export async function followSettings(change: (change: Partial<PageState>) => void): Promise<void> {
  const { desktopTerminalSettings: inClient } = client;
  if (!inClient) return;
  const follow = ({ settings }: DesktopSettingsState) =>
    change({ showsAgents: settings.app.workbench.threadList.showProviderLogos });
  inClient.subscribe(follow);
  const state = await inClient.getState();
  follow(state);
  if (state.settings.app.workbench.defaultLayout === "terminal") change({ terminalOpen: true });
}
