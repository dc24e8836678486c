import { chromium, type Page } from "playwright-core";
import type { Client } from "./start-client.ts";

/** The main window's page, once the web application shows itself, for tests that use it as a person does. */
export async function openWorkbench(client: Client): Promise<Page> {
  await client.presented();
  const browser = await chromium.connectOverCDP(await client.debuggingEndpoint());
  const pages = browser.contexts().flatMap((context) => context.pages());
  return pages.find((page) => page.url().startsWith("http"))!;
}
