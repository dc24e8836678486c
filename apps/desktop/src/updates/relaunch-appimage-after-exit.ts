import { spawn } from "node:child_process";
import { LOG_TAG } from "./log-tag.ts";

const WAIT_AND_START = 'while kill -0 "$1" 2>/dev/null; do sleep 0.2; done; shift; exec "$@"';

/**
 * Starts an AppImage once this process has ended. The system's shell waits for that: the AppImage's own programs can't,
 * since its mount ends with this process. The caller quits the app.
 */
export function relaunchAppImageAfterExit({
  appImagePath,
  args,
  pid = process.pid,
}: {
  appImagePath: string;
  args: readonly string[];
  pid?: number;
}): void {
  console.info(LOG_TAG, "relaunching AppImage after exit", { appImagePath, pid });
  const shell = spawn("/bin/sh", ["-c", WAIT_AND_START, "orvane-relaunch", String(pid), appImagePath, ...args], {
    detached: true,
    stdio: "ignore",
  });
  shell.on("error", (error) => console.error(LOG_TAG, "AppImage relaunch failed", { error: error.message }));
  shell.unref();
}
