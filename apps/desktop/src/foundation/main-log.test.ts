/*
 * Checks the log capture against real files in a temporary directory, with mock consoles in two
 * tests and a child process whose output pipes are closed in the third. In each, `drain()` comes
 * before the checks, because a console call only queues its record and the write finishes later.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { installDesktopMainLogCapture, resolveDesktopMainLogPath } from "./main-log.ts";

let homeDir: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "orvane-log-"));
});
afterEach(() => rmSync(homeDir, { recursive: true }));

const createConsole = () => ({ debug: vi.fn(), log: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() });

test("console lines reach the file in order, as they were at the call", async () => {
  const consoleImpl = createConsole();
  // Taken before the capture replaces these properties with its wrappers, so the mocks show what
  // still reaches the original console.
  const { info, error } = consoleImpl;
  const capture = installDesktopMainLogCapture({
    consoleImpl,
    logPath: resolveDesktopMainLogPath({ homeDir, isPackaged: true }),
  });
  // `g` lies seven levels below `fields`, one past the depth limit of 6, and so prints as
  // `[Object]`. Emptying the list after the call shows that the text is rendered at the call, not
  // at the write.
  const fields = { a: { b: { c: { d: { e: { f: { g: { h: 1 } } } } } } }, list: Array(40).fill("some longer text") };
  consoleImpl.info("[tag]", "took %d ms", 5, fields);
  fields.list.length = 0;
  consoleImpl.debug("not kept");
  consoleImpl.error("two\nlines");
  consoleImpl.error("Failed to load URL: https://login.example/back?code=secret#payload=secret with error: ERR_FAILED");
  // Records still waiting at this point must reach the file all the same; "after" must not.
  capture.restore();
  consoleImpl.info("after");
  await capture.drain();

  const text = readFileSync(join(homeDir, ".forgebay/logs/desktop-main.log"), "utf8");
  const [first, ...rest] = text.split("\n");
  expect(first).toMatch(
    /^\d{4}-\d\d-\d\dT\d\d:\d\d:\d\d\.\d{3}Z INFO \[tag\] took %d ms 5 .*g: \[Object\].*some longer/,
  );
  expect(rest).toEqual([
    expect.stringMatching(/Z ERROR two$/),
    "lines",
    expect.stringMatching(/URL: https:\/\/login.example\/back with error: ERR_FAILED$/),
    "",
  ]);
  expect(info).toHaveBeenNthCalledWith(1, "[tag]", "took %d ms", 5, fields);
  expect(error).toHaveBeenCalledWith("two\nlines");
});

test("a process whose terminal has closed goes on logging, into a file for its owner alone", async () => {
  const logPath = join(homeDir, "main.log");
  // Appending leaves the mode of an existing file alone, so the 0600 below has to come from the
  // capture's `chmod`.
  writeFileSync(logPath, "", { mode: 0o644 });
  const script = `
    const { installDesktopMainLogCapture } = await import(${JSON.stringify(new URL("./main-log.ts", import.meta.url))});
    const log = installDesktopMainLogCapture({ logPath: ${JSON.stringify(logPath)} });
    process.on("uncaughtExceptionMonitor", (error) => console.error("uncaught error", error));
    process.stdin.once("end", async () => {
      for (const word of ["first", "second"]) {
        console.info(word);
        console.warn(word);
        await new Promise((resolve) => setTimeout(resolve, 20));
      }
      await log.drain();
    }).resume();`;
  const child = spawn(process.execPath, ["--input-type=module", "-e", script]);
  // The pipes close before the end of `stdin` lets the child log, so its console writes fail.
  // Without the capture's `error` listeners, "uncaught" would show up in the file.
  child.stdout.destroy();
  child.stderr.destroy();
  child.stdin.end();
  expect(await once(child, "exit")).toEqual([0, null]);
  expect(readFileSync(logPath, "utf8").match(/first|second|uncaught/g)).toEqual(["first", "first", "second", "second"]);
  expect(statSync(logPath).mode & 0o777).toBe(0o600);
});

test("a file that can't be written is reported once, and the console goes on", async () => {
  const consoleImpl = createConsole();
  const { error, warn } = consoleImpl;
  // A plain file in the directory's place makes `mkdir` fail.
  writeFileSync(join(homeDir, "logs"), "");
  const capture = installDesktopMainLogCapture({ consoleImpl, logPath: join(homeDir, "logs/main.log") });
  consoleImpl.warn("one");
  await capture.drain();
  consoleImpl.warn("two");
  await capture.drain();
  expect(warn.mock.calls).toEqual([["one"], ["two"]]);
  // The first failure stops the queueing, so "two" causes no second report.
  expect(error.mock.calls).toEqual([[expect.any(String), "failed to append main log", expect.any(Object)]]);
});
