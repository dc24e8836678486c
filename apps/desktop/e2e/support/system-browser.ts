import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findChromium } from "@orvane/shell/browser/chromium/find-chromium";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll } from "vitest";
import type { Client } from "./start-client.ts";

/** For ORVANE_BROWSER: leaves each link in a file in the client's home folder. */
export const SYSTEM_BROWSER = `sh -c 'echo "$1" >"$(mktemp "$HOME/link-XXXXXX")"' open-link`;

/** One for all links of a test file: a start costs more than all else that a test does in it. */
let browser: Promise<Browser> | undefined;
afterAll(async () => (await browser)?.close());

const taken = new Set<string>();

/** Does what a person would with the page that the client opens in the system's browser, as somebody new each time. */
export async function inSystemBrowser(client: Client, act: (page: Page) => Promise<unknown>): Promise<void> {
  browser ??= chromium.launch({
    executablePath: findChromium(),
    args: ["--disable-site-isolation-trials", "--enable-features=NetworkServiceInProcess2"],
  });
  const link = await client.waitFor(() => takeLink(client.home));
  const context = await (await browser).newContext();
  const page = await context.newPage();
  await page.goto(link);
  await act(page);
  await context.close();
}

/** Picks an account there, or "Cancel", until the browser is back at the client. */
export const choose = (choice: string, heading: string) => async (page: Page) => {
  await page.getByText(choice).click();
  await page.getByRole("heading", { name: heading }).waitFor();
};

function takeLink(home: string): string | null {
  for (const name of readdirSync(home)) {
    const file = join(home, name);
    if (!name.startsWith("link-") || taken.has(file)) continue;
    const link = readFileSync(file, "utf8").trim();
    if (!link) continue;
    taken.add(file);
    return link;
  }
  return null;
}
