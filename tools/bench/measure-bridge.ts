/*
 * Starts the client, attaches Playwright to its debugging endpoint, and lets both drive the same
 * workbench page for several rounds. Each round measures one side directly after the other, so the
 * values at one index of the two lists belong together.
 */
import { chromium } from "playwright-core";
import type { Service } from "../service/src/service.ts";
import { startPresentedClient } from "./client.ts";
import type { Comparison } from "./print-comparison.ts";

const ROUNDS = 5;
const REQUESTS = 1_000;

/** Requests per second, one after another: the page's to the main process, and Playwright's to the same page. */
export async function measureBridge(service: Service): Promise<Comparison> {
  const { desktop, page } = await startPresentedClient(service);
  const browser = await chromium.connectOverCDP(await desktop.debuggingEndpoint());
  try {
    const pages = browser.contexts().flatMap((context) => context.pages());
    const workbench = pages.find((candidate) => candidate.url().startsWith("http"));
    if (!workbench) throw new Error("The workbench's page is not there.");
    const result: Comparison = { ours: [], theirs: [] };
    for (let round = 0; round < ROUNDS; round += 1) {
      // The clock runs inside the page, so the trip that `evaluate` itself takes is left out.
      // 1,000 calls in 500 ms give 1,000,000 / 500 = 2,000 per second.
      result.ours.push(
        Number(
          await desktop.controls.evaluate(
            page,
            `(async () => {
              const startedAt = performance.now();
              for (let i = 0; i < ${REQUESTS}; i += 1) await desktopShell.getDesktopDebugLogCategories();
              return ${REQUESTS * 1_000} / (performance.now() - startedAt);
            })()`,
          ),
        ),
      );
      const startedAt = performance.now();
      // The expression does no work, so the time goes into the round trip.
      for (let i = 0; i < REQUESTS; i += 1) await workbench.evaluate("null");
      result.theirs.push((REQUESTS * 1_000) / (performance.now() - startedAt));
    }
    return result;
  } finally {
    await browser.close();
    await desktop.stop();
  }
}
