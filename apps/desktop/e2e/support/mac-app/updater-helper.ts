// Plays the program that updates the client on macOS: `OrvaneSparkleUpdater --bundle-path /folder/Orvane.app`.
import { spawn } from "node:child_process";
import { existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { setTimeout as sleep } from "node:timers/promises";

/**
 * The first three entries are Node, this script and the flag `--bundle-path`.
 */
const [, , , bundlePath = ""] = process.argv;
const client = process.ppid;
/**
 * Read at the start, since the entry under /proc is gone once the client has ended. Each argument
 * there ends with a null character, so the split leaves an empty last piece, which `slice` drops.
 */
const [program = "", ...args] = readFileSync(`/proc/${client}/cmdline`, "utf8").split("\0").slice(0, -1);
const manifestPath = join(bundlePath, "Contents/Resources/app/package.json");
const updatePath = join(bundlePath, "../update");

const commands: Record<string, () => unknown> = {
  "check-now": () => check({ isManual: true }),
  "install-ready-update": install,
  shutdown: () => process.exit(),
};
// The helper keeps running without a client, so that the next client has to end it.
setInterval(() => {}, 60_000);
process.stdout.on("error", () => {});
// A line with an unknown command has no effect.
createInterface(process.stdin).on("line", (line) => commands[JSON.parse(line).command]?.());
check({ isManual: false });

function say(message: object): void {
  process.stdout.write(`${JSON.stringify(message)}\n`);
}

function check({ isManual }: { isManual: boolean }): void {
  say({ type: "cycle-started" });
  say({ type: "state", phase: "checking" });
  const updateVersion = existsSync(updatePath) && readFileSync(updatePath, "utf8");
  const checkedAtMs = Date.now();
  const result = updateVersion
    ? { type: "state", phase: "ready", checkedAtMs, updateVersion }
    : { type: "state", phase: "idle", checkedAtMs, message: isManual ? "Orvane is up to date." : null };
  say(result);
  // Sends the message twice, as the real helper may.
  say(result);
  say({ type: "cycle-finished", outcome: updateVersion ? "ready" : "none" });
}

async function install(): Promise<void> {
  // The parent's id changes when the client ends, as another process then adopts this one. Waiting
  // for that keeps the new version from being written while the old client still runs.
  while (process.ppid === client) await sleep(20);
  const version = readFileSync(updatePath, "utf8");
  writeFileSync(manifestPath, JSON.stringify({ ...JSON.parse(readFileSync(manifestPath, "utf8")), version }));
  // With the file gone, the helper of the restarted client finds no update and reports "idle".
  rmSync(updatePath);
  spawn(program, args, { detached: true, stdio: "ignore" }).unref();
}
