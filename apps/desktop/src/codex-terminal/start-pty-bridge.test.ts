import { spawn } from "node:child_process";
import { once } from "node:events";
import { tmpdir } from "node:os";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { startPtyBridge } from "./start-pty-bridge.ts";
import { buildTestHelper } from "./testing/build-test-helper.ts";

let helper: Awaited<ReturnType<typeof buildTestHelper>>;
beforeAll(async () => {
  helper = await buildTestHelper();
});
afterAll(() => helper.remove());

function run(script: string, helperPath = helper.helperPath) {
  const command = { command: "/bin/sh", args: ["-c", script], env: process.env };
  const terminal = startPtyBridge(helperPath, command, { cols: 80, rows: 24, cwd: tmpdir() });
  const shown = { text: "", log: "" };
  terminal.output?.on("data", (chunk) => {
    shown.text += chunk;
  });
  terminal.diagnostics?.on("data", (chunk) => {
    shown.log += chunk;
  });
  const see = (text: string) => vi.waitFor(() => expect(shown.text).toContain(text));
  return { ...terminal, see, shown };
}

test.each([
  ["stty size; exit 3", { exitCode: 3, signal: null }, "24 80\r\n"],
  ["kill -9 $$", { exitCode: null, signal: "SIGKILL" }, ""],
  // All output arrives, even if a background process still holds the terminal.
  ["trap '' HUP; sleep 5 & head -c 300000 /dev/zero | tr '\\0' x", { exitCode: 0, signal: null }, "x".repeat(300_000)],
])("%s: the helper ends like its program, after passing on all output", async (script, ending, text) => {
  const { exited, shown } = run(script);
  expect(await exited).toEqual(ending);
  expect(shown.text).toBe(text);
});

test("passes on typed text of any length, and changes to the terminal's size", async () => {
  const { exited, resize, see, stop, type } = run(
    "stty raw -echo; trap 'stty size' WINCH; echo begin; head -c 500000 | wc -c; while :; do sleep 0.02; done",
  );
  await see("begin");
  type("x".repeat(500_000));
  await see("500000");
  resize({ cols: 120, rows: 50 });
  await see("50 120");
  stop();
  expect(await exited).toEqual({ exitCode: null, signal: "SIGTERM" });
});

test("kills a program that ignores SIGTERM, with its child processes", async () => {
  const { exited, see, shown, stop } = run("trap '' TERM HUP; (while :; do sleep 0.1; done) & echo $$ $!.; wait");
  await see(".");
  const pids = shown.text.split(" ").map(Number.parseFloat);
  stop();
  expect(await exited).toEqual({ exitCode: null, signal: "SIGKILL" });
  const isAlive = (pid: number) => {
    try {
      return process.kill(pid, 0);
    } catch {
      return false;
    }
  };
  await vi.waitFor(() => expect(pids.filter(isAlive)).toEqual([]));
});

test("a program that doesn't read its input still ends with the client", async ({ signal }) => {
  const program = ["/bin/sh", "-c", "stty raw -echo; echo begin; exec sleep 600"];
  using child = spawn(helper.helperPath, ["--cols", "80", "--rows", "24", "--", ...program], { signal });
  await once(child.stdout, "data");
  child.stdin.on("error", () => {}).write("x".repeat(500_000));
  child.stdin.destroy();
  expect(await once(child, "exit")).toEqual([null, "SIGTERM"]);
});

test("fails with the reason when the helper can't be started", async () => {
  const missing = run("exit 0", `${helper.helperPath}-missing`);
  missing.type("x");
  await expect(missing.exited).rejects.toThrow("ENOENT");
});
