/*
 * Starts the client on a fake platform, with a temporary folder as both home and resources, and
 * makes it fail while the updater is being created. The failure must show up in three places: the
 * exit code, the error box and the log file.
 */
import { EventEmitter } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { startDesktop } from "./start-desktop.ts";

afterEach(() => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

test("a start that fails before anything is built ends the process and says why", async () => {
  const home = mkdtempSync(join(tmpdir(), "orvane-start-"));
  // Leads the client's log into the temporary folder, where the test reads it at the end.
  vi.stubEnv("HOME", home);
  vi.stubEnv("APPIMAGE", undefined);
  const { platform } = process;
  // Only on Linux does the client read "package-type", whose unknown value makes the start fail.
  Object.defineProperty(process, "platform", { value: "linux" });
  onTestFinished(() => void Object.defineProperty(process, "platform", { value: platform }));
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockReturnValue();
  writeFileSync(join(home, "package-type"), "unheard-of");
  Object.assign(process, { resourcesPath: home });

  // The failed start calls exit last, after it has drained the log and shown the box. Once this
  // promise settles, both can be checked without further waiting.
  const ended = Promise.withResolvers<number>();
  const app = {
    commandLine: { hasSwitch: () => false },
    exit: ended.resolve,
    getAppPath: () => home,
    getVersion: () => "1.2.3",
    isPackaged: true,
    on() {},
    once() {},
    requestSingleInstanceLock: () => true,
    whenReady: async () => {},
  };
  const showErrorBox = vi.fn();
  startDesktop({ app, dialog: { showErrorBox }, powerMonitor: new EventEmitter() } as never);
  expect(await ended.promise).toBe(1);
  expect(showErrorBox).toHaveBeenCalledWith("Orvane couldn't start", expect.stringContaining("unheard-of"));
  const log = readFileSync(join(home, ".forgebay/logs/desktop-main.log"), "utf8");
  expect(log).toMatch(/start failed .*unheard-of/);
  rmSync(home, { recursive: true });
});
