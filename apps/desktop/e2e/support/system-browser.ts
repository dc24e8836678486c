import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { findChromium } from "@orvane/shell/browser/chromium/find-chromium";
import { type Browser, chromium, type Page } from "playwright-core";
import { afterAll } from "vitest";
import type { Client } from "./start-client.ts";

/** A command for ORVANE_BROWSER that writes each link to a file in the client's home folder. */
export const SYSTEM_BROWSER = `sh -c 'echo "$1" >"$(mktemp "$HOME/link-XXXXXX")"' open-link`;

/** Shared by the tests of a file, as the start of a browser takes longer than all that a test does in it. */
let browser: Promise<Browser> | undefined;
afterAll(async () => (await browser)?.close());

const taken = new Set<string>();

/** Acts as a person on the page that the client opens in the system's browser, each time without earlier cookies. */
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

/** Picks an account, or "Cancel", and waits for the client's own page with this heading. */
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
