/*
 * Runs real Node programs through `runCommandCaptured` and checks how each run settles: by a
 * normal exit, a cancel, the time limit, a failed start or a callback that throws. The programs
 * are short scripts passed to Node's `-e`, so a test sets their output, exit code and lifetime
 * itself. The last table needs no program: it passes finished results to `formatCommandFailure`.
 */
import { once } from "node:events";
import { type AddressInfo, createServer, type Socket } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import {
  COMMAND_MAX_BUFFER_BYTES,
  formatCommandFailure,
  type RunCommandCapturedOptions,
  runCommandCaptured,
} from "./run-command-captured.ts";

const runScript = (script: string, options?: RunCommandCapturedOptions) =>
  runCommandCaptured(process.execPath, ["-e", script], options);

test("passes text to a program, and keeps the program's output up to a limit", async () => {
  const stdin = await runScript("process.stdin.pipe(process.stdout)", { stdinText: "sk-key\n" });
  expect(stdin).toEqual({ code: 0, stdout: "sk-key\n", stderr: "" });
  expect(await runScript("process.stdin.resume(); console.error('no'); process.exitCode = 3")).toEqual({
    code: 3,
    stdout: "",
    stderr: "no\n",
  });

  let seen = 0;
  // "é" takes two bytes in UTF-8, so 2 × 1,048,576 characters arrive as 4 × 1,048,576 bytes. The
  // callback counts bytes and still gets chunks after the limit, while the kept text is measured
  // in characters.
  const long = await runScript(`process.stdout.write("é".repeat(${2 * COMMAND_MAX_BUFFER_BYTES}))`, {
    onStdoutChunk(chunk) {
      seen += chunk.length;
      return chunk;
    },
  });
  expect(seen).toBe(4 * COMMAND_MAX_BUFFER_BYTES);
  // A chunk may end between the two bytes of an "é". The decoder holds the first byte back until
  // the next chunk; decoding each chunk alone would put replacement characters here.
  expect(long.stdout).toMatch(/^é+$/);
  expect(long.stdout.length).toBeGreaterThanOrEqual(COMMAND_MAX_BUFFER_BYTES);
  expect(long.stdout.length).toBeLessThan(1.5 * COMMAND_MAX_BUFFER_BYTES);
});

test("a canceled program ends with everything that it started", async () => {
  const server = createServer().listen(0, "127.0.0.1");
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const { port } = server.address() as AddressInfo;
  // This child outlives the program, holds its output open and ignores requests to end.
  const child = `process.on("SIGTERM", () => {}); require("node:net").connect(${port}, "127.0.0.1")`;
  const script = `require("node:child_process").spawn(process.execPath, ["-e", ${JSON.stringify(child)}], { stdio: "inherit" })`;

  const abort = new AbortController();
  const run = runScript(script, { signal: abort.signal });
  const [connection]: Socket[] = await once(server, "connection");
  // Listens before the abort, so that the close can't be missed. `resume` discards incoming data,
  // without which the socket might never close.
  const hasEnded = once(connection!.resume(), "close");
  abort.abort();
  const canceled = { name: "AbortError", message: "Desktop agent authentication canceled." };
  await expect(run).rejects.toMatchObject(canceled);
  await hasEnded;
  // The signal has already fired, so this run is rejected before a program starts.
  await expect(runScript("", { signal: abort.signal })).rejects.toMatchObject(canceled);
});

test("a program whose time runs out has no exit code", async () => {
  const result = await runScript("setInterval(() => {}, 1000)", { timeoutMs: 50 });
  expect(result).toEqual({ code: null, stdout: "", stderr: "" });
});

test("a run fails when its program is missing or an output callback throws", async () => {
  await expect(runCommandCaptured("/nowhere/codex", [])).rejects.toMatchObject({ code: "ENOENT" });
  const onStderrChunk = () => JSON.parse("{");
  // The interval would keep this program alive, so the run settles early only because the failed
  // callback ends it.
  const run = runScript("console.error('.'); setInterval(() => {}, 1000)", { onStderrChunk });
  await expect(run).rejects.toThrow(SyntaxError);
});

test.each([
  [{ code: 1, stderr: " no network\n", stdout: "much" }, "npm ci failed: no network"],
  [{ code: 1, stderr: "\n", stdout: "much\n" }, "npm ci failed: much"],
  [{ code: null, stderr: "", stdout: "" }, "npm ci exited with code unknown."],
  [{ code: 1, stderr: "x".repeat(9_999), stdout: "" }, `npm ci failed: ${"x".repeat(2_000)}…`],
])("describes the failure of %j", (result, text) => {
  expect(formatCommandFailure({ ...result, command: "npm", args: ["ci"] })).toBe(text);
});
