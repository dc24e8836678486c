/*
 * Tests the whole run with small Node scripts in place of the CLI, so processes, signals and log
 * files are real. Each test gets its own temporary folder, which holds the script, the sign-in
 * folder and the logs. The scripts report what they were given through stdout, and the tests read
 * that back from the log.
 */
import { once } from "node:events";
import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type ManagedCodexExecOptions, runManagedCodexExec } from "./run-managed-codex-exec.ts";

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), "codex-run-"));
});
afterEach(() => {
  // Comes first, so that fake timers from a failed test affect neither the removal nor the next
  // test.
  vi.useRealTimers();
  rmSync(home, { recursive: true, force: true, maxRetries: 5 });
});

/** Runs a script in the CLI's place. */
function run(script: string, options: Partial<ManagedCodexExecOptions> = {}) {
  const progress: string[] = [];
  // The extension makes Node load the script as CommonJS, so the scripts can call require.
  const managedCodexEntryPath = join(home, "codex.cjs");
  writeFileSync(managedCodexEntryPath, script);
  // Returned without waiting, so that a test can abort the run while it is going on.
  const result = runManagedCodexExec({
    args: ["--json", "the prompt"],
    codexAuthHome: join(home, "auth"),
    cwd: home,
    managedCodexEntryPath,
    metaLogPath: join(home, "logs/run.meta.json"),
    onProgress: (text) => progress.push(text),
    proxyOptions: null,
    scanEnv: { PATH: process.env.PATH, FORGEBAY_TOKEN: "old", OPENAI_API_KEY: "sk-old" },
    stderrLogPath: join(home, "logs/run.stderr.log"),
    stdoutLogPath: join(home, "logs/run.jsonl"),
    ...options,
  });
  return { progress, result };
}

const readLog = (name: string) => readFileSync(join(home, "logs", name), "utf8");

test("a run returns its thread and writes all output to private logs", async () => {
  // The events are spread over stderr and stdout, as both are read. The last one has no line
  // break, so it counts only if the rest of the output is read as a line too.
  const script = `
    const { CODEX_HOME, FORGEBAY_TOKEN, OPENAI_API_KEY } = process.env;
    console.log(JSON.stringify({ seen: { CODEX_HOME, FORGEBAY_TOKEN, OPENAI_API_KEY }, args: process.argv.slice(2) }));
    console.error(JSON.stringify({ type: "thread.started", thread_id: "t1" }));
    process.stdout.write(JSON.stringify({ type: "turn.completed" }));`;
  expect(await run(script).result).toEqual({ threadId: "t1" });
  const direct = JSON.parse(readLog("run.jsonl").split("\n")[0]!);
  // JSON.stringify leaves out undefined values, so this equality also proves that the old token
  // and the API key are gone.
  expect(direct.seen).toEqual({ CODEX_HOME: join(home, "auth") });
  expect(direct.args).toContain("gpt-5.6-terra");
  expect(direct.args.slice(-2)).toEqual(["--json", "the prompt"]);
  expect(readLog("run.stderr.log")).toBe('{"type":"thread.started","thread_id":"t1"}\n');
  // The mask removes the file type from the mode. What remains must let only the owner read and
  // write.
  for (const name of readdirSync(join(home, "logs")))
    expect(statSync(join(home, "logs", name)).mode & 0o777).toBe(0o600);

  // Logs are opened for appending, so the first line would otherwise still come from the direct
  // run.
  rmSync(join(home, "logs"), { recursive: true });
  await run(script, { proxyOptions: { relayBaseUrl: "https://relay.example", relayToken: " pass " } }).result;
  const proxied = JSON.parse(readLog("run.jsonl").split("\n")[0]!);
  expect(proxied.seen.FORGEBAY_TOKEN).toBe("Bearer pass");
  expect(proxied.args).toContain("gpt-5.4");
  expect(JSON.parse(readLog("run.meta.json")).codexExec).toMatchObject({ status: "success", finalThreadId: "t1" });
});

test("stopping a run ends all processes that it started, also those that ignore SIGTERM", async () => {
  // Each process holds a connection to this server, so a closed connection shows that its process
  // has ended.
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  const stubborn = `process.on("SIGTERM", () => {}); require("node:net").connect(${port}, "127.0.0.1");`;
  const script = `${stubborn} require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(stubborn)}])`;

  // Only these two are faked, so that the test controls the grace period while sockets and
  // processes work as usual.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const stop = new AbortController();
  const { progress, result } = run(script, { signal: stop.signal });
  // Attached before the abort, so that the rejection has a handler as soon as it occurs.
  const failure = expect(result).rejects.toMatchObject({ name: "AbortError", message: "Enough." });
  const connections: Socket[] = [];
  // Waits for the script and for the child that it spawns. An abort before that could miss the
  // child.
  while (connections.length < 2) connections.push(...(await once(server, "connection")));
  const haveEnded = connections.map((connection) => once(connection.resume(), "close"));
  stop.abort("Enough.");
  // The two steps of 4,999 and 1 make up the grace period of 5,000 ms.
  vi.advanceTimersByTime(4_999);
  expect(progress).toEqual(["Cancelling Codex scan."]);
  vi.advanceTimersByTime(1);
  await Promise.all([failure, ...haveEnded]);
  expect(JSON.parse(readLog("run.meta.json")).codexExec).toMatchObject({ status: "failed", stopped: true });

  // The signal is already aborted in the next run, which must throw before it creates any folder.
  rmSync(join(home, "logs"), { recursive: true });
  await expect(run(script, { signal: stop.signal }).result).rejects.toThrow("Enough.");
  expect(readdirSync(home)).not.toContain("logs");
});

test("a run fails if the CLI, the relay's token or the working folder is missing", async () => {
  await expect(run("", { managedCodexEntryPath: null }).result).rejects.toThrow("require a managed Codex entrypoint");
  const proxyOptions = { relayBaseUrl: "https://relay.example", relayToken: " " };
  await expect(run("", { proxyOptions }).result).rejects.toThrow("Desktop setup proxy scans require relay auth.");
  // Node reports a missing working folder as ENOENT when it starts the process, just as it would a
  // missing program.
  await expect(run("", { cwd: join(home, "gone") }).result).rejects.toMatchObject({ code: "ENOENT" });
});
