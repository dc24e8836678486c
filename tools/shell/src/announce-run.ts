import { fileURLToPath } from "node:url";
import type { PlatformWebContents } from "../../../apps/desktop/src/platform/web-contents.ts";
import type { Outside } from "./electron.ts";

const CONTROL = fileURLToPath(new URL("./control.ts", import.meta.url));

/** Prints how to see and use the client: nothing else shows its windows, menus and dialogs. */
export function announceRun({ app, browser }: Outside, controlSocket: string): void {
  console.log(`Menus, dialogs and the like: node ${CONTROL} ${controlSocket}`);
  app.api.on("web-contents-created", (_event, contents) => {
    // A page may end before it has an address.
    announce(contents).catch(() => {});
  });

  async function announce(contents: PlatformWebContents): Promise<void> {
    const url = await browser.inspectorUrl(contents.id);
    const window = browser.BrowserWindow.fromWebContents(contents);
    if (url && window) console.log(`Window ${window.id}: ${url}`);
  }
}
