import type { PlatformWebContents } from "../../../apps/desktop/src/platform/web-contents.ts";
import type { Outside } from "./electron.ts";

/** Prints where each new window can be seen and used: nothing else shows them. */
export function announceWindows({ app, browser }: Outside): void {
  app.api.on("web-contents-created", (_event, contents) => void announce(contents));

  async function announce(contents: PlatformWebContents): Promise<void> {
    const url = await browser.inspectorUrl(contents.id);
    const window = browser.BrowserWindow.fromWebContents(contents);
    if (url && window) console.log(`Window ${window.id}: ${url}`);
  }
}
