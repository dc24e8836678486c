/*
 * Starts real processes to check how a machine's CLI and the commands under it live and end. The
 * first test runs `createMachineCodex` in a Node process of its own, so that this whole service
 * can fail or be killed without taking the test along. Orders reach it over IPC, and the test
 * finds the processes by the CODEX_HOME in their environment. The second test calls
 * `createMachineCodex` directly and reads the PATH that a login shell gets under the CLI.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { join } from "node:path";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { findMarkedProcesses } from "@orvane/shell/driver/marked-processes";
import { expect, onTestFinished, test, vi } from "vitest";
import type { Machine } from "../../model/model.ts";
import { createMachineCodex } from "./create-machine-codex.ts";

/** Runs each command in its own session, as the real CLI does. The first cleans up on SIGTERM, the other ignores it. */
const CLI = `
const run = (command) => require("node:child_process").spawn("sh", ["-c", command], { detached: true, stdio: "ignore" });
run("trap 'touch ../tidied; exit' TERM; while :; do sleep 0.1; done");
run("trap '' TERM; while :; do sleep 0.1; done");
console.error("listening on: ws://127.0.0.1:1");
setInterval(() => {}, 1_000);
`;

/** Runs a machine's CLI, and calls the method that the test sends. */
const SERVICE = `
import { createMachineCodex } from "${import.meta.resolve("./create-machine-codex.ts")}";
const codex = createMachineCodex({
  addressOf: () => "127.0.0.2",
  findHome: () => process.cwd() + "/disk",
  installCodex: async () => process.cwd() + "/cli/bin/codex.js",
  relay: { port: 1, issueToken: () => "token" },
});
await codex.run({ instanceId: "inst", project: { name: "shop" } });
process.on("message", (order) => codex[order]([]));
process.send("It runs.");
`;

// `areAsked` tells whether SIGTERM comes before SIGKILL, which gives the first command time to
// tidy up. "no such order" names no method, so the call throws in the message handler and the
// service dies of an uncaught error. Its exit handler can then only send SIGKILL, as nothing
// asynchronous runs any more.
test.for<[string, (service: ChildProcess, cliPid: number) => unknown, { areAsked: boolean }]>([
  ["its machine falls asleep", (service) => service.send("stopAllBut"), { areAsked: true }],
  ["its service ends", (service) => service.send("close"), { areAsked: true }],
  ["its service fails", (service) => service.send("no such order"), { areAsked: false }],
  ["its service is killed", (service) => service.kill("SIGKILL"), { areAsked: false }],
  ["its CLI ends by itself", (_service, cliPid) => process.kill(cliPid, "SIGKILL"), { areAsked: true }],
])("programs that an agent has started end when %s", async ([, end, { areAsked }], { signal }) => {
  const { root, write } = createTestProject();
  write({ "cli/package.json": `{ "version": "1.0.0" }`, "cli/bin/codex.js": CLI });
  const codexHome = join(root, "disk/.codex");
  const options = { cwd: root, killSignal: "SIGKILL", signal } as const;
  // Its CODEX_HOME begins with the same path as the machine's, so a search without the closing
  // null byte would find and kill it too.
  using neighbour = spawn("sleep", ["600"], { ...options, env: { ...process.env, CODEX_HOME: `${codexHome}-2` } });
  using service = spawn(process.execPath, ["--input-type=module", "--eval", SERVICE], {
    ...options,
    stdio: ["ignore", "ignore", "inherit", "ipc"],
  });
  const find = () => findMarkedProcesses(`CODEX_HOME=${codexHome}\0`);
  // The CLI is the service's direct child, while the commands are children of the CLI.
  const findCli = () => find().find(({ parent }) => parent === service.pid);
  // The service sends its message only after `run` has resolved, which means that the CLI has
  // printed its address.
  await once(service, "message");
  // The four parents are the service, the CLI and the two shells, each of which has a `sleep` as
  // its child. A shell sleeps only after it has set its trap, so no signal can come too early.
  await vi.waitFor(() => expect(new Set(find().map(({ parent }) => parent)).size).toBe(4));

  end(service, findCli()!.pid);
  await vi.waitFor(() => expect(find()).toEqual([]));
  // By now no marked process is left, so the file can't appear after this check.
  expect(existsSync(join(root, "disk/tidied"))).toBe(areAsked);
  expect(neighbour.exitCode ?? neighbour.signalCode).toBe(null);
});

test("agents' commands find the person's own programs before the client's", async () => {
  const { root, write } = createTestProject();
  // The CLI prints a login shell's PATH where the address belongs, so `run` hands it back as the
  // `url`.
  const findPath = `require("node:child_process").execFileSync("bash", ["-lc", "echo $PATH"])`;
  write({ "cli/package.json": "{}", "cli/bin/codex.js": `console.error("listening on: ws:" + ${findPath});` });
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv("PATH", "/client/node_modules/.bin:/person/bin:/usr/bin:/bin");
  const codex = createMachineCodex({
    addressOf: () => "127.0.0.2",
    findFolder: () => root,
    findHome: () => join(root, "disk"),
    installCodex: async () => join(root, "cli/bin/codex.js"),
    relay: { port: 1, issueToken: () => "token" },
  });
  onTestFinished(codex.close);
  const running = await codex.run({ instanceId: "inst", project: { name: "shop" } } as Machine);
  // The folder in `node_modules` has moved from first to last place, and the others have kept
  // their order.
  expect(running?.url).toBe("ws:/person/bin:/usr/bin:/bin:/client/node_modules/.bin");
});
