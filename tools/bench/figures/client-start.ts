/*
 * Compares the time from the client's start to the first shown content with the time that Chromium
 * alone needs for the service's desktop page. Each side notes the clock, starts its program, and
 * subtracts that from the paint time which the page itself reports. Both keep their profile folder
 * across the runs, so the counted runs find what the uncounted first one left there.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { chromium } from "playwright-core";
import { type Service, startService } from "../../service/src/service.ts";
import { findChromium } from "../../shell/src/browser/chromium/find-chromium.ts";
import { hasSandbox } from "../../shell/src/browser/chromium/has-sandbox.ts";
import { startDesktop } from "../../shell/src/driver.ts";
import { compareInTurns } from "../compare-in-turns.ts";
import type { Figure } from "../figure.ts";

const appDir = fileURLToPath(new URL("../../../apps/desktop/", import.meta.url));

/** Runs in a page: the wall-clock time at which the workbench first showed something; 0 before. */
const PRESENTED_AT = `(() => {
  const paint = performance.getEntriesByName("first-contentful-paint")[0];
  return paint && document.querySelector("#root > *") ? performance.timeOrigin + paint.startTime : 0;
})()`;

export const clientStart: Figure = {
  name: "From the start to the shown page",
  peer: "Chromium alone",
  aim: { ratio: 2 },
  async measure() {
    const folder = mkdtempSync(join(tmpdir(), "bench-"));
    const service = await startService();
    try {
      return await compareInTurns(
        7,
        () => startClient(service, join(folder, "client")),
        () => startChromium(`${service.addresses.web}/desktop`, join(folder, "chromium")),
      );
    } finally {
      await service.close();
      // Retries, since processes of the last run may still be ending, and write there.
      rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
    }
  },
};

async function startClient(service: Service, home: string): Promise<number> {
  // Uses the wall clock, since the paint time comes from another process, where
  // `performance.now()` has a different origin.
  const startedAt = Date.now();
  await using client = await startDesktop({
    appDir,
    args: service.browserArguments,
    env: service.environment,
    home,
  });
  const { page } = await client.waitFor(({ windows }) => windows[0]);
  // The awaited expression is false or 0 until something is shown, and then the paint time itself.
  // The client is disposed after the subtraction, so its end isn't counted.
  return Number(await client.waitForPage(page, `location.protocol === "http:" && ${PRESENTED_AT}`)) - startedAt;
}

async function startChromium(url: string, profile: string): Promise<number> {
  const startedAt = Date.now();
  const program = findChromium();
  const sandbox = hasSandbox(program) ? [] : ["--no-sandbox"];
  const quiet = ["--no-first-run", "--disable-background-networking", "--disable-component-update", "--disable-sync"];
  // With port 0, Chromium chooses a free port and prints its address to stderr, where readEndpoint
  // finds it.
  const options = ["--headless", "--disable-quic", ...quiet, ...sandbox, "--remote-debugging-port=0"];
  const child = spawn(program, [...options, `--user-data-dir=${profile}`, url], {
    // Chromium's temporary files are then deleted with the folder.
    env: { ...process.env, TMPDIR: dirname(profile) },
    stdio: ["ignore", "ignore", "pipe"],
  });
  try {
    const browser = await chromium.connectOverCDP(await readEndpoint(child.stderr));
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("Chromium opened no page.");
    for (;;) {
      const presentedAt = Number(await page.evaluate(PRESENTED_AT));
      if (presentedAt) return presentedAt - startedAt;
      // The pause doesn't blur the result, because the page reports when it painted, not when it
      // was asked.
      await sleep(10);
    }
  } finally {
    child.kill();
    // The next run uses the same profile, so this process has to be gone before.
    await once(child, "exit");
  }
}

async function readEndpoint(output: NodeJS.ReadableStream): Promise<string> {
  let text = "";
  for await (const chunk of output) {
    text += chunk;
    const endpoint = /ws:\/\/\S+/.exec(text)?.[0];
    if (endpoint) return endpoint;
  }
  // Reached if the output ends without an address; the collected text then tells why.
  throw new Error(`Chromium ended at its start.\n${text}`);
}
