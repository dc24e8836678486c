import { spawn } from "node:child_process";
import { createHash } from "node:crypto";
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { findMarkedProcesses } from "./shell/src/driver/marked-processes.ts";

interface Repository {
  /** The claim file of an installation that was killed. */
  claim?: { madeAt: Date; pid: number };
  isInstalled: boolean;
  /** The service's saved state, at its former place in node_modules. */
  memory?: string;
  /** The shell script that stands in for npm. By default, it starts a helper and waits for it. */
  npm?: string;
  /** Where the project's own Node lies. */
  node?: string;
}

/** Runs the script "start" of a small repository. */
function start({
  claim,
  isInstalled,
  memory,
  npm: installer = `sleep 600 &\necho installing >> "$ROOT/log"\nwait`,
  node = "node_modules/.bin/node",
}: Repository) {
  const root = mkdtempSync(join(tmpdir(), "run-"));
  const write = (path: string, text: string) => {
    mkdirSync(join(root, path, ".."), { recursive: true });
    writeFileSync(join(root, path), text, { mode: 0o755 });
  };
  write("tools/run.mjs", readFileSync(join(import.meta.dirname, "run.mjs"), "utf8"));
  write("package-lock.json", "{}");
  // The marker holds the hash of the lock file, so the text hashed here must equal the one written
  // above.
  if (isInstalled) write("node_modules/.orvane-installed", createHash("sha256").update("{}").digest("hex"));
  if (memory) write("node_modules/.cache/service.json", memory);
  write("bin/npm", `#!/bin/sh\n${installer}`);
  write(node, `#!/bin/sh\nexec "${process.execPath}" "$@"`);
  // Each SIGTERM adds a line "told", so a second signal would show in the log. The delayed exit
  // leaves time for one to arrive.
  write(
    "tools/start.ts",
    `const log = (text) => require("node:fs").appendFileSync(process.env.ROOT + "/log", text + "\\n");
    process.on("SIGTERM", () => { log("told"); setTimeout(process.exit, 1_500); });
    setInterval(() => {}, 1_000);
    log("started");`,
  );
  write("log", "");
  if (claim) {
    write(".orvane-installation", String(claim.pid));
    // Writing the file sets its time to now, so the claim's time can only be set afterwards.
    utimesSync(join(root, ".orvane-installation"), claim.madeAt, claim.madeAt);
  }
  // The shell stands for the npm that runs the script.
  const npm = spawn("sh", ["-c", `"${process.execPath}" tools/run.mjs start; exit $?`], {
    cwd: root,
    env: {
      ...process.env,
      PATH: join(root, "bin") + delimiter + process.env.PATH,
      ROOT: root,
      npm_lifecycle_event: "start",
    },
    stdio: "ignore",
  });
  onTestFinished(() => {
    npm.kill("SIGKILL");
    rmSync(root, { recursive: true, force: true, maxRetries: 5 });
  });
  return {
    npm,
    // A log without entries gives one empty text, not an empty list.
    log: () => readFileSync(join(root, "log"), "utf8").trim().split("\n"),
    // The closing zero byte ends the variable's value, so a folder whose name merely starts with
    // this one doesn't match.
    processes: () => findMarkedProcesses(`ROOT=${root}\0`),
  };
}

test.each([
  ["the script, by a single signal", true, ["started", "told"]],
  ["the installation and its helpers", false, ["installing"]],
])("killing npm also ends %s", async (_name, isInstalled, lines) => {
  const { log, npm, processes } = start({ isInstalled });
  // Killing npm before the first line appears could end the run before there is anything to stop.
  await vi.waitFor(() => expect(log()).toEqual(lines.slice(0, 1)));
  npm.kill("SIGKILL");
  // The log is final only once no process is left, so the check after this needs no waiting.
  await vi.waitFor(() => expect(processes()).toEqual([]));
  expect(log()).toEqual(lines);
});

test("doesn't wait for an installation that began before a reboot", async () => {
  // The claim names this test's own process, which is alive, so only the claim's age can show that
  // it is void.
  const { log } = start({ claim: { madeAt: new Date(0), pid: process.pid }, isInstalled: false });
  await vi.waitFor(() => expect(log()).toEqual(["installing"]));
});

test("doesn't wait for an installation whose process is a zombie", async ({ signal }) => {
  // The shell starts `true` and then becomes `sleep`, which never collects its ended child. That
  // child's number thus stays taken by a zombie. The claim is new, so its age gives nothing away.
  using parent = spawn("sh", ["-c", "true & echo $!; exec sleep 60"], { signal, killSignal: "SIGKILL" });
  // An abort through `signal` emits an error, which would be thrown if nobody listened.
  parent.on("error", () => {});
  const [pid] = await once(parent.stdout, "data");
  const { log } = start({ claim: { madeAt: new Date(), pid: Number(pid) }, isInstalled: false });
  await vi.waitFor(() => expect(log()).toEqual(["installing"]));
});

test("moves the service's saved state out of node_modules before npm deletes it", async () => {
  // Prints the state from its new place while npm runs, which works only if it was moved before.
  // Node also appears only now, so the script can't start earlier.
  const npm = `mkdir -p node_modules/.bin; mv node node_modules/.bin/node; cat .orvane-service.json >> "$ROOT/log"`;
  const { log } = start({ isInstalled: false, memory: "machines\n", node: "node", npm });
  await vi.waitFor(() => expect(log()).toEqual(["machines", "started"]));
});

test("installs the project's own Node even if npm's settings forbid install scripts", async () => {
  // Logs the npm command, and supplies Node only to a call that explicitly allows install scripts.
  // The marker of a finished installation is there from the start, but Node is missing.
  const npm = `mkdir -p node_modules/.bin; echo "$1" >> "$ROOT/log"
    case "$*" in *--ignore-scripts=false*) mv node node_modules/.bin/node;; esac`;
  const { log } = start({ isInstalled: true, node: "node", npm });
  await vi.waitFor(() => expect(log()).toEqual(["ci", "rebuild", "started"]));
});
