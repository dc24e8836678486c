import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createComputerAccessExecutor } from "./create-computer-access-executor.ts";

let home: string;
const blockers = new Set<number>();
const log = vi.fn();
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "executor-"));
  log.mockClear();
});
afterEach(() => {
  rmSync(home, { recursive: true });
  expect(blockers.size).toBe(0);
});

function createExecutor(environment: NodeJS.ProcessEnv = {}) {
  return createComputerAccessExecutor({
    baseEnvironment: { HOME: home, PATH: process.env.PATH, ...environment },
    home,
    log,
    powerSaveBlocker: { start: () => blockers.add(1).size, stop: (id) => blockers.delete(id) },
    shell: "/bin/bash",
  });
}

const run = (command: string, options: object = {}) =>
  createExecutor().run({ command, cwd: null, timeoutMs: 60_000, ...options }).done;

/** Watches a process that a test leaves running on purpose, and kills it after the test. */
function follow(pid: string | undefined): { isAlive(): boolean } {
  const id = Number(pid);
  expect(id).toBeGreaterThan(1);
  const send = (signal: NodeJS.Signals | 0) => {
    try {
      return process.kill(id, signal);
    } catch {
      return false;
    }
  };
  onTestFinished(() => void send("SIGKILL"));
  return { isAlive: () => send(0) && !/\) Z /.test(readFileSync(`/proc/${id}/stat`, "utf8")) };
}

test("a command runs as in the person's own terminal, without the client's variables", async () => {
  writeFileSync(
    join(home, ".bash_profile"),
    `echo "Welcome back"; export GREETING=$'a\\nb=c' FORGEBAY_TOKEN=x
     setsid sleep 60 & echo $! > left-behind`,
  );
  const executor = createExecutor({ ORVANE_X: "x", ELECTRON_X: "x", DESK: "oak" });
  const command = 'echo "$GREETING $DESK [$FORGEBAY_TOKEN$ORVANE_X$ELECTRON_X]"; pwd; cat; tty; exit 3';
  const { outcome, result } = await executor.run({ command, cwd: "/usr", timeoutMs: 60_000 }).done;
  // The command has completed, although a process that the start-up file started still holds the output open.
  expect(follow(readFileSync(join(home, "left-behind"), "utf8")).isAlive()).toBe(true);
  expect(outcome).toBe("completed");
  expect(result).toMatchObject({ stdout: "a\nb=c oak []\n/usr\nnot a tty\n", stderr: "", exitCode: 3, signal: null });
  expect(log).not.toHaveBeenCalled();
});

test("a command may be longer than the system's limit for one argument", async () => {
  const text = "aé€😀".repeat(50_000);
  const { result } = await run(`echo $0 $#; wc -c <<"END"\n${text}\nEND\nexit 3`);
  expect(result).toMatchObject({ stdout: "/bin/bash 0\n500001\n", stderr: "", exitCode: 3 });
});

test("a start-up file that hangs delays a command by ten seconds, and its variables are missing", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  writeFileSync(join(home, ".bash_profile"), "echo $$ > waiting; sleep 60");
  const executor = createExecutor({ DESK: "oak", ORVANE_X: "x" });
  const { done } = executor.run({ command: "echo $DESK $ORVANE_X", cwd: "~", timeoutMs: 60_000 });
  await vi.waitFor(() => expect(readFileSync(join(home, "waiting"), "utf8")).not.toBe(""));
  await vi.advanceTimersByTimeAsync(10_000);
  expect((await done).result?.stdout).toBe("oak\n");
  expect(log.mock.calls).toEqual([["desktop_computer_access_login_environment_unavailable"]]);

  rmSync(join(home, "waiting"));
  const stopped = executor.run({ command: "touch ran", cwd: "~", timeoutMs: 60_000 });
  await vi.waitFor(() => expect(readFileSync(join(home, "waiting"), "utf8")).not.toBe(""));
  stopped.stop();
  expect(await stopped.done).toEqual({ outcome: "stopped", fullOutput: null, result: null });
});

test("a command that ignores SIGTERM is killed, with everything that it has started", async () => {
  const command = "trap '' TERM; (trap '' TERM; sleep 60) & echo $!; yes | head -c 65536; wait; wait";
  const { fullOutput, outcome, result } = await run(command, { timeoutMs: 400 });
  expect(outcome).toBe("completed");
  expect(result).toMatchObject({ exitCode: null, signal: "SIGKILL" });
  expect(result!.stderr).toBe("Timed out after 1 second.\n");
  expect(Buffer.byteLength(result!.stdout) + result!.stderr.length).toBe(65_536);
  expect(fullOutput?.length).toBe(result!.outputBytes);
  expect(follow(result!.stdout.split("\n")[0]).isAlive()).toBe(false);
});

test("a background process survives the end of its command, and a stop after that", async () => {
  const { done, stop } = createExecutor().run({ command: "sleep 60 & echo $!", cwd: null, timeoutMs: 2_500 });
  const background = follow((await done).result?.stdout);
  stop();
  expect(background.isAlive()).toBe(true);
});

test("a stopped command reports its output so far", async () => {
  const { done, stop } = createExecutor().run({
    command: "echo a; touch began; sleep 60",
    cwd: null,
    timeoutMs: 60_000,
  });
  await vi.waitFor(() => readFileSync(join(home, "began")));
  stop();
  expect(await done).toMatchObject({
    outcome: "stopped",
    result: { stdout: "a\n", exitCode: null, signal: "SIGTERM" },
  });
});

test("a command that can't start says why, and leaves no process behind", async () => {
  const missing = await run("touch ran", { cwd: "~/src" });
  expect(missing.outcome).toBe("completed");
  expect(missing.result).toMatchObject({ exitCode: 1, stderr: `cd: ${home}/src: No such file or directory\n` });
  expect(await run("echo \0")).toMatchObject({ outcome: "failed", failureReason: "spawn_failed", result: null });
  expect(log.mock.calls).toEqual([['desktop_computer_access_spawn_failed error="ERR_INVALID_ARG_VALUE"']]);
  const listChildren = () => execFileSync("ps", ["-o", "args=", "--ppid", `${process.pid}`], { encoding: "utf8" });
  await vi.waitFor(() => expect(listChildren()).not.toContain("read -r group"));
});

test("a running command ends when the client is killed", async ({ signal }) => {
  const program = `
    const { createComputerAccessExecutor } = await import("${import.meta.resolve("./create-computer-access-executor.ts")}");
    // Prints once the keeper process knows the command's process group.
    const powerSaveBlocker = { start: () => setImmediate(() => console.log("Started.")) && 1, stop() {} };
    const executor = createComputerAccessExecutor({ home: process.env.HOME, log() {}, powerSaveBlocker, shell: "/bin/bash" });
    const command = "trap '' TERM; echo $$ > running; while true; do sleep 1; done";
    await executor.run({ command, cwd: null, timeoutMs: 60_000 }).done;`;
  const client = spawn(process.execPath, ["--input-type=module", "-e", program], {
    env: { HOME: home, PATH: process.env.PATH },
    killSignal: "SIGKILL",
    signal,
  });
  await once(client.stdout, "data");
  const running = await vi.waitFor(() => {
    const pid = readFileSync(join(home, "running"), "utf8");
    expect(pid).not.toBe("");
    return follow(pid);
  });
  expect(running.isAlive()).toBe(true);
  client.kill("SIGKILL");
  await once(client, "exit");
  await vi.waitFor(() => expect(running.isAlive()).toBe(false));
});
