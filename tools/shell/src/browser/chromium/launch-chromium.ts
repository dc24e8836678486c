import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { statfsSync } from "node:fs";
import type { Readable, Writable } from "node:stream";
import { setTimeout as sleep } from "node:timers/promises";
import type { LaunchOptions } from "../browser.ts";
import { connect, type ProtocolConnection } from "./connection.ts";
import { findChromium } from "./find-chromium.ts";
import { hasSandbox } from "./has-sandbox.ts";

export interface Chromium {
  connection: ProtocolConnection;
  /** The port of Chromium's debugging server, if it has one. Rejects with the reason if Chromium ends first. */
  debuggingPort: Promise<number>;
  close(): Promise<void>;
}

const DISABLED_FEATURES = [
  // Without site isolation, a page's protocol session covers all its frames.
  "IsolateOrigins",
  "site-per-process",
  // Going back loads a page again, as in Electron.
  "BackForwardCache",
  "Prerender2",
  "LocalNetworkAccessChecks",
  "MediaRouter",
  "OptimizationHints",
  "Translate",
  // Pages of the browser's own toolbar: nobody sees it, and they take longer to start than the client's.
  "InitialWebUI",
  "PreloadTopChromeWebUI",
  "WebUIOmniboxAimPopup",
  "WebUIOmniboxFullPopup",
  "WebUIOmniboxPopup",
  "WebUIReloadButton",
  // A page process in reserve costs as much as one in use.
  "SpareRendererForSitePerProcess",
];
const DEV_SHM_ENOUGH = 512 * 1024 * 1024;
const CLOSE_TIMEOUT_MS = 3_000;

/** Calls `onLost` with the cause when Chromium ends by itself. */
export function launchChromium(options: LaunchOptions, onLost: (cause: string) => void): Chromium {
  const { LANG, LC_ALL } = process.env;
  const child = spawn(findChromium(), buildSwitches(options), {
    // Unless its locale is a Unicode one that this computer has, Chromium finds no file with an "ö" in its name. The
    // pages' language comes from LANG.
    env: { ...process.env, LANG: LC_ALL || LANG, LC_ALL: "C.UTF-8" },
    // A group of its own, so that closing can end every helper process.
    detached: true,
    stdio: ["ignore", "ignore", "pipe", "pipe", "pipe"],
  });
  const connection = connect(child.stdio[3] as Writable, child.stdio[4] as Readable);
  const debuggingPort = readDebuggingPort(child);
  // Prevents an unhandled rejection: callers that don't need the port get their error from the connection.
  debuggingPort.catch(() => {});
  let isClosing = false;
  const listen = () =>
    child.once("exit", (code, signal) => {
      if (!isClosing) onLost(signal ?? `exit code ${code}`);
    });
  // Callers that wait for the start get its failure, so `onLost` is only for a Chromium that has started.
  connection.send("Browser.getVersion").then(listen, () => {});
  return {
    connection,
    debuggingPort,
    close: () => {
      isClosing = true;
      return closeChromium(child, connection);
    },
  };
}

function buildSwitches({ profileDir, allowDebuggers = false, switches = [] }: LaunchOptions): string[] {
  return [
    "--headless",
    `--user-data-dir=${profileDir}`,
    "--remote-debugging-pipe",
    ...(allowDebuggers ? ["--remote-debugging-port=0"] : []),
    "--disable-site-isolation-trials",
    `--disable-features=${DISABLED_FEATURES.join()}`,
    // A separate process for the network would cost a quarter of the start's work.
    "--enable-features=NetworkServiceInProcess2",
    // Refuses to capture the screen, since nobody could choose one. Cameras and microphones aren't affected.
    "--auto-reject-capture",
    "--autoplay-policy=no-user-gesture-required",
    // In Electron an error page stays as it is until the client loads another.
    "--disable-auto-reload",
    "--disable-background-networking",
    "--disable-client-side-phishing-detection",
    "--disable-component-update",
    "--disable-default-apps",
    "--disable-extensions",
    "--disable-hang-monitor",
    "--disable-popup-blocking",
    "--disable-quic",
    "--disable-renderer-backgrounding",
    "--disable-sync",
    "--no-default-browser-check",
    "--no-first-run",
    "--password-store=basic",
    ...(hasSandbox(findChromium()) ? [] : ["--no-sandbox"]),
    ...(hasSmallSharedMemory() ? ["--disable-dev-shm-usage"] : []),
    ...switches,
    "about:blank",
  ];
}

function hasSmallSharedMemory(): boolean {
  try {
    const { bavail, bsize } = statfsSync("/dev/shm");
    return bavail * bsize < DEV_SHM_ENOUGH;
  } catch {
    return true;
  }
}

function readDebuggingPort(child: ChildProcess): Promise<number> {
  return new Promise((resolve, reject) => {
    let text = "";
    child.stderr?.setEncoding("utf8").on("data", (chunk: string) => {
      text = (text + chunk).slice(-4_000);
      const port = /DevTools listening on ws:\/\/[^:]+:(\d+)\//.exec(text)?.[1];
      if (port) resolve(Number(port));
    });
    child.once("error", (error) => reject(new Error(`Chromium doesn't start: ${error.message}`)));
    child.once("exit", () => reject(new Error(`Chromium has ended: ${text.trim()}`)));
  });
}

async function closeChromium(child: ChildProcess, connection: ProtocolConnection): Promise<void> {
  if (!child.pid) return;
  if (child.exitCode === null && child.signalCode === null) {
    const ended = once(child, "exit");
    connection.send("Browser.close").catch(() => {});
    await Promise.race([ended, sleep(CLOSE_TIMEOUT_MS, undefined, { ref: false })]);
  }
  // Chromium's helpers may outlive it for a moment and still write to the profile.
  try {
    process.kill(-child.pid, "SIGKILL");
  } catch {
    // All of them have ended.
  }
}
