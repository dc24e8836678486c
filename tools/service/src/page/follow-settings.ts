import { client, type DesktopSettingsState } from "./client.ts";
import type { PageState } from "./state.ts";

/** Keeps the page up to date with the client's settings for the workbench. */
export async function followSettings(change: (change: Partial<PageState>) => void): Promise<void> {
  const { desktopTerminalSettings: inClient } = client;
  if (!inClient) return;
  const follow = ({ settings }: DesktopSettingsState) => change({ settings: settings.app.workbench });
  inClient.subscribe(follow);
  follow(await inClient.getState());
}
