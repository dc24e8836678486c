/*
 * Runs the updater against real child processes: shell scripts that installHelper puts inside a
 * temporary app bundle. The scripts print messages for the updater and save what they receive, or
 * their process id, to files in the same folder. Timers and performance.now are faked, so the
 * tests jump over restart delays and hours of waiting while the processes run in real time.
 * Published states and captured exceptions are gathered in shared variables that are reset before
 * each test.
 */
import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { DesktopUpdater, DesktopUpdaterState } from "../desktop-updater.ts";
import { createDesktopUpdater } from "./create-desktop-updater.ts";
import { resolveDesktopUpdaterHelperExecutablePath } from "./updater-helper-paths.ts";

const MINUTE_MS = 60_000;
let folder: string;
let updater: DesktopUpdater;
let states: DesktopUpdaterState[];
const captureException = vi.fn();

beforeEach(() => {
  // performance is faked too, because the watch over update cycles measures with performance.now.
  // Date stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "performance"] });
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  folder = mkdtempSync(join(tmpdir(), "mac-updater-"));
  captureException.mockReset();
  states = [];
  updater = createDesktopUpdater({
    app: { getPath: () => folder, getVersion: () => "1.0.0", isPackaged: true },
    captureException,
    platform: "darwin",
    resourcesPath: join(folder, "Orvane.app/Contents/Resources"),
  });
  updater.subscribe((state) => states.push(state));
});
afterEach(() => {
  // Runs while the fake clock is in place, so that the updater's fake timers can still be cleared.
  updater.prepareForQuit();
  vi.useRealTimers();
  rmSync(folder, { recursive: true, maxRetries: 5 });
});

/** Puts a shell script in the helper's place. It runs in the test's folder. */
function installHelper(script: string): void {
  const path = resolveDesktopUpdaterHelperExecutablePath(join(folder, "Orvane.app/Contents/Resources"));
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, `#!/bin/sh\ncd "${folder}"\n${script}\n`, { mode: 0o755 });
}
/**
 * The quoted END keeps the shell from expanding anything in the JSON, which is printed one message
 * per line.
 */
const say = (...messages: unknown[]) =>
  `cat <<'END'\n${messages.map((message) => JSON.stringify(message)).join("\n")}\nEND`;
const readCommands = () => readFileSync(join(folder, "commands"), "utf8");

test("turns the helper's messages into states, and survives invalid lines", async () => {
  const report = {
    type: "error",
    stage: "download",
    errors: [
      { domain: "Update", code: 2001, description: "No download" },
      { domain: "Network", code: -1009, description: "Offline" },
    ],
  };
  installHelper(`
    ${say({ type: "state", phase: "checking", checkedAtMs: 5, message: " Looking ", updateVersion: "2.0.0" })}
    echo nonsense; echo 42; echo '{ "type": "news" }'
    ${say(report, { type: "state", phase: "dancing", checkedAtMs: "soon", message: " " }, { type: "state", phase: "ready" })}
    cat > commands`);
  updater.start();
  await vi.waitFor(() => expect(updater.getState().phase).toBe("ready"));
  // The nonsense line gives the error state and leaves the version alone; 42 and the news message
  // publish nothing. The unknown phase "dancing" then keeps "error", while the blank message and
  // the absent version become null.
  expect(states).toMatchObject([
    { phase: "checking", checkedAtMs: 5, message: "Looking", updateVersion: "2.0.0" },
    { phase: "error", message: expect.stringContaining("not valid JSON"), updateVersion: "2.0.0" },
    { phase: "error", checkedAtMs: expect.any(Number), message: null, updateVersion: null },
    { phase: "ready" },
  ]);
  await vi.waitFor(() => expect(captureException).toHaveBeenCalled());
  const [error, { fingerprint }, { attachments }] = captureException.mock.calls[0]!;
  expect(error.message).toBe("Desktop updater download failed: No download (Network:-1009: Offline)");
  expect(fingerprint).toEqual(["desktop-updater", "download", "Update:2001", "Network:-1009"]);
  expect(attachments[0].data).toContain(`path: ${join(folder, "Orvane.app")}`);
});

test.each([
  ["plain quit", false, '{"command":"check-now"}\n{"command":"shutdown"}\n'],
  ["restart to update", true, '{"command":"check-now"}\n{"command":"install-ready-update"}\n'],
])("a %s leaves the ready update to the helper", async (_kind, installs, commands) => {
  // cat ends when its input is closed, and the blank line follows after that. Finding it in the
  // file shows that the updater closed the input as well as sending the commands.
  installHelper(`${say({ type: "state", phase: "ready" })}\ncat > commands; echo >> commands`);
  expect(updater.requestQuitAndInstall()).toBe(false);
  expect(updater.checkNow()).toBe(true);
  await vi.waitFor(() => expect(updater.getState().phase).toBe("ready"));
  if (installs) expect(updater.requestQuitAndInstall()).toBe(true);
  updater.prepareForQuit();
  updater.prepareForQuit();
  expect(updater.checkNow()).toBe(false);
  await vi.waitFor(() => expect(readCommands()).toBe(`${commands}\n`));
  // The helper's end after the handover must not publish an error.
  expect(states).toHaveLength(1);
});

test("a check can't be requested if the helper is missing", () => {
  expect(updater.checkNow()).toBe(false);
});

/**
 * Minutes before each restart; the third delay repeats. A finished cycle resets the count, so the
 * helper that ends after its work waits 1 minute each time.
 */
const LONGER_EACH_TIME = [1, 15, 60, 60];
test.each([
  ["ends", () => installHelper("exit 3"), "unexpectedly (code=3 signal=null).", LONGER_EACH_TIME],
  ["ends after its work", () => installHelper(`${say({ type: "cycle-finished" })}\nsleep 0.1`), "code=0", [1, 1, 1]],
  ["is missing", () => {}, "ENOENT", LONGER_EACH_TIME],
  ["lies in a damaged bundle", () => writeFileSync(join(folder, "Orvane.app"), ""), "ENOTDIR", LONGER_EACH_TIME],
  ["writes lines without end", () => installHelper("exec yes"), "unexpectedly", LONGER_EACH_TIME],
  ["never ends a line", () => installHelper("exec tr '\\0' x < /dev/zero"), "unexpectedly", LONGER_EACH_TIME],
])("a helper that %s is started again after a while", async (_what, install, message, delays) => {
  install();
  updater.start();
  for (const delayMinutes of delays) {
    await vi.waitFor(() =>
      expect(states.at(-1)).toMatchObject({ phase: "error", message: expect.stringContaining(message) }),
    );
    states.length = 0;
    // For a delay of 15, nothing may happen for 14.5 minutes; the remaining half minute then
    // reaches the restart.
    await vi.advanceTimersByTimeAsync((delayMinutes - 0.5) * MINUTE_MS);
    expect(states).toEqual([]);
    await vi.advanceTimersByTimeAsync(0.5 * MINUTE_MS);
  }
});

test("a helper that hangs while the computer is awake is reported, ended by force and replaced", async () => {
  // Ignores SIGTERM, so it takes a forced kill to end it. Each start adds a line to pids, and the
  // loop ends when the test's folder is deleted.
  installHelper("trap '' TERM; echo $$ >> pids; while [ -e pids ]; do sleep 0.1; done");
  // The shell makes the file a moment before it writes there.
  const readPids = () =>
    readFileSync(join(folder, "pids"), "utf8")
      .match(/\d+(?=\n)/g)!
      .map(Number);
  updater.start();
  const [pid = 0] = await vi.waitFor(readPids);
  // 60 minutes awake and 600 asleep count as 60, below the limit of 120. The next 60 awake minutes
  // reach it.
  await vi.advanceTimersByTimeAsync(60 * MINUTE_MS);
  updater.handleSystemSuspend();
  await vi.advanceTimersByTimeAsync(600 * MINUTE_MS);
  updater.handleSystemResume();
  const warnings = () => vi.mocked(console.warn).mock.calls.map(([, text]) => text);
  expect(warnings()).not.toContain("desktop updater cycle overdue");

  await vi.advanceTimersByTimeAsync(60 * MINUTE_MS);
  expect(warnings()).toContain("desktop updater cycle overdue");
  await vi.waitFor(() => expect(states).toMatchObject([{ phase: "error", message: "The update stopped responding." }]));
  const [{ message }, , { attachments }] = captureException.mock.calls[0]!;
  expect(message).toBe("Desktop updater cycle overdue: cycle-start-overdue");
  // Finding the process in the report shows that it was still running when the facts were
  // collected.
  expect(attachments[0].data).toMatch(new RegExp(`^ *${pid} .*OrvaneSparkleUpdater`, "m"));
  // Signal 0 sends nothing and merely tests whether the process exists.
  await vi.waitFor(() => expect(() => process.kill(pid, 0)).toThrow("ESRCH"));
  await vi.advanceTimersByTimeAsync(MINUTE_MS);
  await vi.waitFor(() => expect(readPids()).toHaveLength(2));
});
