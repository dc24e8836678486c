/*
 * Runs `sh` scripts and git through `runCommand` and checks what its caller gets: the program's
 * output, or an error whose message and code tell what went wrong. Time limits, background
 * processes and a misleading GIT_DIR are tried with real processes, too.
 */
import { rmSync } from "node:fs";
import { afterEach, expect, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { type RunCommandOptions, runCommand } from "./run-command.ts";

afterEach(() => vi.unstubAllEnvs());

const runScript = (script: string, options?: RunCommandOptions) => runCommand("sh", ["-c", script], options);

test("passes a program its input and returns its output", async () => {
  const echo = 'cat; echo "$NAME" >&2';
  const env = { ...process.env, NAME: "Mira" };
  // The line end after "Mira" stays: unlike `runGit`, `runCommand` doesn't cut it off.
  expect(await runScript(echo, { env, input: "grüße" })).toEqual({ stdout: "grüße", stderr: "Mira\n" });
  // A program may also end without reading its input.
  expect(await runScript("exit", { input: "a".repeat(2 ** 20) })).toEqual({ stdout: "", stderr: "" });
});

// `CommandError` takes the first text that isn't blank, stderr before stdout, and trims it: "
// wrong " wins over "out", though "out" was written first.
test.each([
  ["echo out; echo ' wrong ' >&2; exit 3", "wrong", 3],
  ["echo out; exit 1", "out", 1],
  ["exit 2", "sh exited 2", 2],
])("a failed program's error has its own message, or else its exit code: %s", async (script, message, exitCode) => {
  await expect(runScript(script)).rejects.toMatchObject({ message, exitCode });
});

test("a program fails if it isn't there, or writes too much", async () => {
  await expect(runCommand("no-such-program", [])).rejects.toMatchObject({ code: "ENOENT" });
  // `yes` doesn't end by itself. The pattern spans the whole message, so the program's output
  // mustn't appear in it.
  await expect(runScript("yes secret", { maxBuffer: 10_000 })).rejects.toThrow(/^sh wrote more than 10000 bytes.$/);
});

test("doesn't wait for background processes; a program that does is ended at its time limit", async () => {
  const { root, write } = createTestProject();
  write({ running: "" });
  // The loop inherits the script's output and keeps it open until the file is deleted, even after
  // `sh` has ended.
  const background = `while [ -e '${root}/running' ]; do sleep 0.1; done &`;
  expect(await runScript(`${background} echo done`, { timeoutMs: 5_000 })).toEqual({ stdout: "done\n", stderr: "" });
  const script = `${background} wait`;
  await expect(runScript(script, { timeoutMs: 500 })).rejects.toThrow("sh timed out.");
  await expect(runScript(script, { timeoutMs: 500, timeoutMessage: " Too slow. " })).rejects.toThrow(/^Too slow.$/);
  rmSync(`${root}/running`);
});

test("git uses the repository of its folder, even if GIT_DIR names another one", async () => {
  const { root, createRepo } = createTestProject();
  createRepo("one");
  createRepo("two");
  vi.stubEnv("GIT_DIR", `${root}/one/.git`);
  const { stdout } = await runCommand("git", ["rev-parse", "--show-toplevel"], { cwd: `${root}/two` });
  expect(stdout).toBe(`${root}/two\n`);
});
