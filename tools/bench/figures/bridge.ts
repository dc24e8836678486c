/*
 * Compares the rate of requests from the workbench's page to the client with that of Playwright's
 * evaluate on the page. Both sides make 300 requests one by one in a run, and share one client
 * that stays open for all runs.
 */
import { chromium } from "playwright-core";
import { startClient } from "../../../apps/desktop/e2e/support/start-client.ts";
import { compareInTurns, measureTime } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const REQUESTS = 300;

export const bridgeRequests: Figure = {
  name: "Requests from a page to the client",
  peer: "Playwright's evaluate",
  rate: { amount: REQUESTS, unit: "per s" },
  aim: { ratio: 1 },
  async measure() {
    await using client = await startClient();
    const page = await client.presented();
    const browser = await chromium.connectOverCDP(await client.debuggingEndpoint());
    try {
      const pages = browser.contexts().flatMap((context) => context.pages());
      const workbench = pages.find((candidate) => candidate.url().startsWith("http"));
      if (!workbench) throw new Error("The workbench's page is not there.");
      // The loop runs inside the page, so a single evaluate covers all 300 requests and adds
      // little to their time.
      const request = `(async () => {
        for (let i = 0; i < ${REQUESTS}; i += 1) await desktopShell.getDesktopDebugLogCategories();
      })()`;
      return await compareInTurns(
        5,
        () => measureTime(() => client.controls.evaluate(page, request)),
        () =>
          measureTime(async () => {
            // Here each turn is a round trip from this process to the page.
            for (let i = 0; i < REQUESTS; i += 1) await workbench.evaluate("null");
          }),
      );
    } finally {
      await browser.close();
    }
  },
};
