/*
 * Runs the cleanup against real processes: it must end the helper of an earlier run, yet spare the
 * one reported as current and one whose path merely begins with the same text. Copies of
 * `/bin/sleep` act as helpers, since the search goes by the command lines that `ps` lists.
 */
import { spawn } from "node:child_process";
import { copyFileSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { stopStaleDesktopUpdaterHelpers } from "./stop-stale-desktop-updater-helpers.ts";

test("only helpers that earlier runs left are ended", async ({ signal }) => {
  // The space in the folder's name checks that such a path is still matched whole.
  const folder = mkdtempSync(join(tmpdir(), "stale helper "));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const helperPath = join(folder, "helper");
  const start = (path: string) => {
    copyFileSync("/bin/sleep", path);
    return spawn(path, ["600"], { signal, killSignal: "SIGKILL" });
  };
  using stale = start(helperPath);
  using other = start(`${helperPath}-beta`);
  using current = spawn(helperPath, ["600"], { signal, killSignal: "SIGKILL" });
  const ended = new Promise((resolve) => stale.once("exit", (_code, reason) => resolve(reason)));

  const stop = () => stopStaleDesktopUpdaterHelpers({ getCurrentHelperPid: () => current.pid, helperPath });
  expect(await stop()).toEqual([stale.pid]);
  // Waiting for the exit also keeps the next search from finding this process again.
  expect(await ended).toBe("SIGTERM");
  expect(await stop()).toEqual([]);
  expect([other.signalCode, current.signalCode]).toEqual([null, null]);
});
