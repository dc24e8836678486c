import { chromium, type Page } from "playwright-core";
import type { Client } from "./start-client.ts";

/**
 * The main window's page in Playwright, for tests that look for roles, reach into frames or measure. Others use
 * `visitPage`, which works in every page.
 */
export async function openWorkbench(client: Client): Promise<Page> {
  await client.presented();
  const browser = await chromium.connectOverCDP(await client.debuggingEndpoint());
  const pages = browser.contexts().flatMap((context) => context.pages());
  return pages.find((page) => page.url().startsWith("http"))!;
}
