import { randomUUID } from "node:crypto";
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { createControlClient, type RemoteControls } from "./control/connect-controls.ts";
import type { DesktopOptions } from "./driver/desktop-options.ts";
import { inElectron } from "./driver/in-electron.ts";
import { areGone, endMarkedProcesses, findMarkedProcesses } from "./driver/marked-processes.ts";
import { spawnShell } from "./driver/spawn-shell.ts";
import type { DesktopState } from "./person/person-state.ts";

export type { DesktopOptions };

export interface Desktop {
  readonly home: string;
  /** What a person or the system can do to the client. */
  readonly controls: RemoteControls;
  /** Resolves when the started process ends; a client that it relaunched lives on. */
  readonly exited: Promise<{ code: number | null; signal: NodeJS.Signals | null }>;
  /** All output so far. */
  log(): string;
  /** Waits until the output holds this text. */
  waitForLog(text: string, timeoutMs?: number): Promise<unknown>;
  /** Polls the state until `look` returns something truthy, and resolves to that. */
  waitFor<T>(look: (state: DesktopState) => Found<T> | Promise<Found<T>>, timeoutMs?: number): Promise<T>;
  /** Runs code in a page until its result is truthy, across navigations too. */
  waitForPage(page: number, code: string, timeoutMs?: number): Promise<unknown>;
  /** PNG of a window. */
  picture(windowId: number): Promise<Buffer>;
  /** Where `chromium.connectOverCDP` of playwright-core finds the pages. */
  debuggingEndpoint(): Promise<string>;
  /** Waits until this client has ended and its successor can be reached; `controls` then go to the new one. */
  relaunched(): Promise<void>;
  /** Processes that outlive the client by more than a moment. */
  leftProcesses(): Promise<string[]>;
  /** Quits the client as the system does, by force when it does not listen. */
  stop(): Promise<void>;
  [Symbol.asyncDispose](): Promise<void>;
}

type Found<T> = T | null | undefined | false;

const TIMEOUT_MS = 60_000;

/** Runs the client for a test, with a home folder and a control socket of its own. */
export async function startDesktop(options: DesktopOptions): Promise<Desktop> {
  const home = options.home ?? mkdtempSync(join(tmpdir(), "desktop-"));
  const socket = join(home, `control-${randomUUID().slice(0, 8)}`);
  const mark = `ORVANE_SHELL_SOCKET=${socket}`;
  const client = createControlClient(socket);
  const { controls } = client;

  const child = await spawnShell(options, home, socket);
  const ended = new AbortController();
  const exited: Desktop["exited"] = new Promise((resolve, reject) => {
    child.once("error", reject).once("exit", (code, signal) => {
      resolve({ code, signal });
      ended.abort();
    });
  });
  let log = "";
  for (const stream of [child.stdout, child.stderr]) {
    stream.setEncoding("utf8").on("data", (chunk) => {
      log += chunk;
    });
  }

  const desktop: Desktop = {
    home,
    controls,
    exited,
    log: () => log,
    waitForLog: (text, timeoutMs) => until(text, async () => log.includes(text), timeoutMs),
    waitFor: (look, timeoutMs) => until(look, async () => look(await controls.state()), timeoutMs),
    waitForPage: (page, code, timeoutMs) =>
      until(code, () => controls.evaluate(page, code).catch(() => null), timeoutMs, page),
    picture: async (windowId) => Buffer.from(await controls.picture(windowId), "base64"),
    async debuggingEndpoint() {
      if (inElectron) {
        await desktop.waitForLog("DevTools listening on ");
        return `http://${/DevTools listening on ws:\/\/([^/]+)/.exec(log)![1]}`;
      }
      const page = await desktop.waitFor(({ pages }) => pages[0]);
      return new URL(String(await controls.inspectorUrl(page.id))).origin;
    },
    async relaunched() {
      await exited;
      await client.connect(AbortSignal.timeout(TIMEOUT_MS));
    },
    async leftProcesses() {
      await areGone(mark, 15_000);
      return findMarkedProcesses(mark).map(({ command }) => command);
    },
    stop,
    [Symbol.asyncDispose]: stop,
  };

  // Ignores failures: a second instance may end before its controls can be reached.
  await client.connect(ended.signal).catch(() => {});
  return desktop;

  async function stop(): Promise<void> {
    await endMarkedProcesses(mark, 10_000);
    client.close();
    if (!options.home) rmSync(home, { recursive: true, force: true, maxRetries: 5 });
  }

  function readText(page: number): Promise<unknown> {
    const text = controls.evaluate(page, "document.body.innerText").catch(String);
    return Promise.race([text, sleep(2_000, "nothing, as it doesn't answer", { ref: false })]);
  }

  async function until<T>(
    what: unknown,
    look: () => Promise<Found<T>>,
    timeoutMs = TIMEOUT_MS,
    page?: number,
  ): Promise<T> {
    const start = Date.now();
    const deadline = start + timeoutMs;
    // Limits each look, too: a hung page never answers.
    const expired = sleep(timeoutMs, null, { ref: false });
    for (;;) {
      const found = await Promise.race([look(), expired]).catch((error: Error) => {
        throw new Error(`${error.message}\n${log}`);
      });
      if (found) return found;
      if (Date.now() >= deadline) {
        const state = await controls.state().then(JSON.stringify, String);
        const shown = page === undefined ? "" : `\nPage ${page} shows: ${await readText(page)}`;
        throw new Error(`Nothing came of ${what} in ${timeoutMs} ms.${shown}\nState: ${state}\nOutput: ${log}`);
      }
      // Polls less and less often: each poll slows the client, which is still busy with what the test waits for.
      await sleep(Math.min(25 + (Date.now() - start) / 20, 200));
    }
  }
}
