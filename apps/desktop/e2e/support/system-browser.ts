import { existsSync, readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findChromium } from "@orvane/shell/browser/chromium/find-chromium";
import { chromium, type Page } from "playwright-core";
import type { Client } from "./start-client.ts";

/** For ORVANE_BROWSER: every link starts a browser of its own, with its profile in the client's home folder. */
export const SYSTEM_BROWSER = [
  findChromium(),
  "--headless",
  "--no-first-run",
  ...(process.getuid?.() === 0 ? ["--no-sandbox"] : []),
  "--remote-debugging-port=0",
  '--user-data-dir="$(mktemp -d "$HOME/browser-XXXXXX")"',
].join(" ");

/** Does what a person would with the page that the client opens in the system's browser, and closes the browser. */
export async function inSystemBrowser(client: Client, act: (page: Page) => Promise<unknown>): Promise<void> {
  const port = await client.waitFor(() => takeDebuggingPort(client.home));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const [page] = browser.contexts()[0]!.pages();
  await act(page!);
  await (await browser.newBrowserCDPSession()).send("Browser.close");
}

const taken = new Set<string>();

/** Of the browser that nobody has used yet, once it is up. */
function takeDebuggingPort(home: string): number | null {
  for (const name of readdirSync(home)) {
    const file = join(home, name, "DevToolsActivePort");
    if (!name.startsWith("browser-") || taken.has(file) || !existsSync(file)) continue;
    const [port] = readFileSync(file, "utf8").split("\n");
    if (!port) continue;
    taken.add(file);
    return Number(port);
  }
  return null;
}
