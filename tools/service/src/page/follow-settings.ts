import { client, type DesktopSettingsState } from "./client.ts";
import type { PageState } from "./state.ts";

/** Has the workbench do what the client's settings say of it. */
export async function followSettings(change: (change: Partial<PageState>) => void): Promise<void> {
  const { desktopTerminalSettings: inClient } = client;
  if (!inClient) return;
  const follow = ({ settings }: DesktopSettingsState) => change({ settings: settings.app.workbench });
  inClient.subscribe(follow);
  follow(await inClient.getState());
}
