import { isAbsolute, join, relative } from "node:path";
import type { PlatformWebContents } from "../../../apps/desktop/src/platform/web-contents.ts";
import type { Outside } from "./electron.ts";
import { print } from "./print.ts";

/** Prints how to see and use the client: nothing else shows its windows, menus and dialogs. */
export function announceRun({ app, browser }: Outside, controlSocket: string): void {
  const control = [process.execPath, join(import.meta.dirname, "control.ts"), controlSocket].map(shorten).join(" ");
  let isFirst = true;
  app.api.on("web-contents-created", (_event, contents) => {
    // A page may end before it has an address.
    announce(contents).catch(() => {});
  });

  async function announce(contents: PlatformWebContents): Promise<void> {
    const url = await browser.inspectorUrl(contents.id);
    const window = browser.BrowserWindow.fromWebContents(contents);
    // Views within a window have none of their own.
    if (!url || window?.webContents.id !== contents.id) return;
    print(`Window ${window.id}: ${url}`);
    if (isFirst) print(`Menus, dialogs and the like: ${control}`);
    isFirst = false;
  }
}

function shorten(path: string): string {
  const short = relative(process.cwd(), path);
  return short.startsWith("..") || isAbsolute(short) ? path : short;
}
