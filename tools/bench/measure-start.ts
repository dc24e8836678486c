/*
 * Measures the time from launch to the moment the page is presented, for the client and for a
 * plain Chromium that opens the same service's desktop address. Each keeps one profile folder for
 * all its runs, so a run has to end its program before the next one starts. Both durations
 * subtract a `Date.now()` taken here from a time reported by the page, so `PRESENTED_AT` has to
 * yield epoch milliseconds.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { chromium } from "playwright-core";
import type { Service } from "../service/src/service.ts";
import { findChromium } from "../shell/src/browser/chromium/find-chromium.ts";
import { PRESENTED_AT, startPresentedClient } from "./client.ts";
import type { Comparison } from "./print-comparison.ts";

const RUNS = 7;

/** Takes turns, so that both meet the same load. The first run of each fills the caches and doesn't count. */
export async function measureStart(service: Service): Promise<Comparison> {
  const folder = mkdtempSync(join(tmpdir(), "bench-"));
  const result: Comparison = { ours: [], theirs: [] };
  try {
    // Runs 0 to 7 make eight starts of each, of which seven count.
    for (let run = 0; run <= RUNS; run += 1) {
      const ours = await startClient(service, join(folder, "client"));
      const theirs = await startChromium(`${service.addresses.web}/desktop`, join(folder, "chromium"));
      if (run === 0) continue;
      result.ours.push(ours);
      result.theirs.push(theirs);
    }
    return result;
  } finally {
    rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  }
}

async function startClient(service: Service, home: string): Promise<number> {
  const startedAt = Date.now();
  const { desktop, page } = await startPresentedClient(service, home);
  const presentedAt = Number(await desktop.controls.evaluate(page, PRESENTED_AT));
  await desktop.stop();
  // The page reports the moment itself, so neither the evaluation nor the stop adds to the result.
  return presentedAt - startedAt;
}

async function startChromium(url: string, profile: string): Promise<number> {
  const startedAt = Date.now();
  // Chromium refuses to start as root with its sandbox on. `getuid` doesn't exist on Windows,
  // hence the optional call.
  const root = process.getuid?.() === 0 ? ["--no-sandbox"] : [];
  const quiet = ["--no-first-run", "--disable-background-networking", "--disable-component-update", "--disable-sync"];
  // Port 0 lets Chromium choose a free port. It writes the resulting address to stderr, which is
  // why that stream is piped.
  const options = ["--headless", "--disable-quic", ...quiet, ...root, "--remote-debugging-port=0"];
  const child = spawn(findChromium(), [...options, `--user-data-dir=${profile}`, url], {
    // What it leaves there goes with the folder.
    env: { ...process.env, TMPDIR: dirname(profile) },
    stdio: ["ignore", "ignore", "pipe"],
  });
  try {
    const browser = await chromium.connectOverCDP(await readEndpoint(child.stderr));
    const page = browser.contexts()[0]?.pages()[0];
    if (!page) throw new Error("Chromium opened no page.");
    for (;;) {
      const presentedAt = Number(await page.evaluate(PRESENTED_AT));
      // A value of 0 or `NaN` means not presented yet. The 10 ms pause between tries doesn't blur
      // the result, because the page gives the time and not the poll.
      if (presentedAt) return presentedAt - startedAt;
      await sleep(10);
    }
  } finally {
    child.kill();
    // Waits for the exit because the next run opens the same profile and the last one is followed
    // by the folder's removal.
    await once(child, "exit");
  }
}

/**
 * Gathers the output and searches all of it after each chunk. Returning from the loop destroys the
 * stream, so nothing can read it afterwards. If it ends without an endpoint, the error carries
 * what Chromium wrote.
 */
async function readEndpoint(output: NodeJS.ReadableStream): Promise<string> {
  let text = "";
  for await (const chunk of output) {
    text += chunk;
    const endpoint = /ws:\/\/\S+/.exec(text)?.[0];
    if (endpoint) return endpoint;
  }
  throw new Error(`Chromium ended at its start.\n${text}`);
}
