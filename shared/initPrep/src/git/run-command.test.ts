import { rmSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { type RunCommandOptions, runCommand } from "./run-command.ts";

afterEach(() => vi.unstubAllEnvs());

const runScript = (script: string, options?: RunCommandOptions) => runCommand("sh", ["-c", script], options);

test("a program gets its input and gives what it wrote", async () => {
  const echo = 'cat; echo "$NAME" >&2';
  const env = { ...process.env, NAME: "Mira" };
  expect(await runScript(echo, { env, input: "grüße" })).toEqual({ stdout: "grüße", stderr: "Mira\n" });
  // It may also end without reading it.
  expect(await runScript("exit", { input: "a".repeat(2 ** 20) })).toEqual({ stdout: "", stderr: "" });
});

test.each([
  ["echo out; echo ' wrong ' >&2; exit 3", "wrong", 3],
  ["echo out; exit 1", "out", 1],
  ["exit 2", "sh exited 2", 2],
])("a failure says what the program said: %s", async (script, message, exitCode) => {
  await expect(runScript(script)).rejects.toMatchObject({ message, exitCode });
});

test("a program that isn't there, or writes too much", async () => {
  await expect(runCommand("no-such-program", [])).rejects.toMatchObject({ code: "ENOENT" });
  await expect(runScript("yes secret", { maxBuffer: 10_000 })).rejects.toThrow(/^sh wrote more than 10000 bytes.$/);
});

test("what a program leaves in the background holds nobody up, and a limit holds for both", async () => {
  const { root, write } = createTestProject();
  write({ running: "" });
  const background = `while [ -e '${root}/running' ]; do sleep 0.1; done &`;
  expect(await runScript(`${background} echo done`, { timeoutMs: 5_000 })).toEqual({ stdout: "done\n", stderr: "" });
  const script = `${background} wait`;
  await expect(runScript(script, { timeoutMs: 500 })).rejects.toThrow("sh timed out.");
  await expect(runScript(script, { timeoutMs: 500, timeoutMessage: " Too slow. " })).rejects.toThrow(/^Too slow.$/);
  rmSync(`${root}/running`);
});

test("git works in its folder, also when git itself started this program", async () => {
  const { root, createRepo } = createTestProject();
  createRepo("one");
  createRepo("two");
  vi.stubEnv("GIT_DIR", `${root}/one/.git`);
  const { stdout } = await runCommand("git", ["rev-parse", "--show-toplevel"], { cwd: `${root}/two` });
  expect(stdout).toBe(`${root}/two\n`);
});
