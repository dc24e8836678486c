/*
 * Runs real git through `runInGitShell` and checks three outcomes: a result that `read` gets from
 * the output files, null where the caller has to start git in the usual way, and an error at the
 * time limit. Some tests share the shell that the imported module keeps running. Those that delete
 * or replace the shell's folder, or fill its disk, get a shell of their own from `beginAnew`.
 */
import { execFileSync, spawnSync } from "node:child_process";
import { chownSync, mkdirSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { dirname, join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { mountSmallDisk } from "../testing/mount-small-disk.ts";
import { type GitRun, runInGitShell } from "./run-in-git-shell.ts";

afterEach(() => vi.unstubAllEnvs());

const isLinux = process.platform === "linux";
/**
 * Has to read within the callback, since `runInGitShell` deletes both files once it has ended.
 */
const readOutput = async ({ errorPath, exitCode, outputPath }: GitRun) =>
  [exitCode, readFileSync(outputPath, "utf8"), readFileSync(errorPath, "utf8")] as const;

test.runIf(isLinux)("git gets everything unchanged, even characters that mean something to a shell", async () => {
  const { root, write } = createTestProject();
  // Serves as folder name, argument, variable and input at once. If the quoting failed in one of
  // these places, the line break and `exit 3` could end the shell's command early.
  const odd = `it's "$HOME" \\ \`id\`\n; exit 3 #`;
  write({ [`${odd}/file`]: "" });
  const tell = `alias.tell=!f() { printf '%s|' "$1" "$ODD" "$UNWANTED"; cat; echo oops >&2; exit 3; }; f`;
  vi.stubEnv("UNWANTED", "here");
  // A variable that is undefined here has to be unset for git, though the client has it. In the
  // expected output, that is the empty text between the two bars.
  const env = { ...process.env, ODD: odd, UNWANTED: undefined };
  const run = await runInGitShell(["-c", tell, "tell", odd], { cwd: join(root, odd), env, input: odd }, readOutput);
  expect(run).toEqual([3, `${odd}|${odd}||${odd}`, "oops\n"]);
});

test.runIf(isLinux)("returns null if git can't be started from the shell", async () => {
  const { root } = createTestProject();
  const start = (options: object) => runInGitShell(["--version"], { cwd: root, ...options }, readOutput);
  expect(await start({})).toEqual([0, expect.stringContaining("git version"), ""]);
  expect(await start({ cwd: join(root, "gone") })).toBeNull();
  // `cd` succeeds here, but PATH leads to a folder without git.
  expect(await start({ env: { PATH: root } })).toBeNull();
});

// In the second case, `; :` keeps the alias's shell waiting for `hash-object`, so more than one
// process has to be stopped. `ownGroup` starts git with `setsid` for that.
test.runIf(isLinux).each([
  ["is stopped by its time limit", ["hash-object", "pipe"], {}],
  ["is stopped with all it has started", ["-c", "alias.wait=!git hash-object pipe; :", "wait"], { ownGroup: true }],
])("git that hangs %s", async (_name, args, options) => {
  const { root, git } = createTestProject();
  git(".", "init", "--quiet");
  // Opening a named pipe to read blocks until somebody opens it to write, which nobody does here.
  execFileSync("mkfifo", [join(root, "pipe")]);
  const command = args.map((arg) => arg.replace("pipe", join(root, "pipe")));
  const run = runInGitShell(command, { cwd: root, timeoutMs: 300, ...options }, readOutput);
  await expect(run).rejects.toThrow("git timed out.");
  // The error can come before the processes are gone, because `stop` doesn't wait for
  // `endInSteps`. Their arguments contain the pipe's path, which tells them from other processes.
  await vi.waitFor(() =>
    expect(execFileSync("ps", ["-eo", "args"], { encoding: "utf8" })).not.toContain(`${root}/pipe`),
  );
});

test.runIf(isLinux)(
  "git works after the shell's temporary files were deleted, and returns null if none can be created",
  async () => {
    const { root } = createTestProject();
    const runIt = await beginAnew(root);
    const start = () => runIt(["--version"], { cwd: root }, async () => true);
    const clearAway = () => readdirSync(root).forEach((name) => void rmSync(join(root, name), { recursive: true }));
    expect(await start()).toBe(true);
    clearAway();
    expect(await start()).toBe(true);
    clearAway();
    vi.stubEnv("TMPDIR", join(root, "gone"));
    // Asks twice, since a failed attempt mustn't leave anything behind that breaks the next call.
    expect([await start(), await start()]).toEqual([null, null]);
  },
);

// Only root may give a folder to another user.
test.runIf(isLinux && process.getuid!() === 0)(
  "keeps another user's files if their folder has replaced the shell's",
  async () => {
    const { root } = createTestProject();
    const runIt = await beginAnew(root);
    const findFolder = () => runIt(["--version"], { cwd: root }, ({ outputPath }) => dirname(outputPath));
    const folder = (await findFolder())!;
    rmSync(folder, { recursive: true });
    mkdirSync(join(folder, "theirs"), { recursive: true });
    chownSync(folder, 65_534, 65_534);
    expect(await findFolder()).not.toBe(folder);
    // The shell's arguments name its folder, so `ps` shows when the old shell has ended. Only then
    // does the last check tell whether its end left the other user's files alone.
    const shell = `/bin/sh -s ${folder}`;
    await vi.waitFor(() => expect(execFileSync("ps", ["-eo", "args"], { encoding: "utf8" })).not.toContain(shell));
    await findFolder();
    expect(readdirSync(folder)).toEqual(["theirs"]);
  },
);

test.runIf(isLinux)("returns null if git's output doesn't fit on the disk", async ({ skip }) => {
  const { root } = createTestProject();
  mountSmallDisk(join(root, "disk"), skip);
  const runIt = await beginAnew(join(root, "disk"));
  const pour = ["-c", "alias.pour=!head -c 1000000 /dev/zero", "pour"];
  // Null needs both a failed git and less than 1 MiB of free space in the shell's folder.
  expect(await runIt(pour, { cwd: root }, readOutput)).toBeNull();
});

/** Gives a new `runInGitShell`, whose shell begins with the next call and keeps its files in this folder. */
async function beginAnew(folder: string): Promise<typeof runInGitShell> {
  // The order matters: the import has to come after the reset, or it would give the module already
  // loaded, with its running shell and old folder.
  vi.stubEnv("TMPDIR", folder);
  vi.resetModules();
  return (await import("./run-in-git-shell.ts")).runInGitShell;
}

test.runIf(isLinux)("a client that is killed leaves no files", () => {
  const { root } = createTestProject();
  // SIGKILL leaves the client no chance to clean up, so something that outlives it has to delete
  // the files.
  const script = `
    import { runInGitShell } from ${JSON.stringify(import.meta.resolve("./run-in-git-shell.ts"))};
    await runInGitShell(["--version"], { cwd: "/" }, async () => {});
    process.kill(process.pid, "SIGKILL");`;
  const { signal } = spawnSync(process.execPath, ["--input-type=module", "--eval", script], {
    env: { ...process.env, TMPDIR: root },
  });
  expect(signal).toBe("SIGKILL");
  return vi.waitFor(() => expect(readdirSync(root)).toEqual([]));
});

test.runIf(isLinux)("git processes that have ended don't stay as zombies", async () => {
  const { root } = createTestProject();
  for (let run = 0; run < 5; run++) await runInGitShell(["--version"], { cwd: root }, readOutput);
  const children = execFileSync("ps", ["--ppid", String(findShell()), "-o", "stat="], { encoding: "utf8" });
  // The last ones stay until the shell starts git again.
  expect(children.trim().split("\n").length).toBeLessThan(5);
});

test.runIf(isLinux)("git's time limit holds even while its shell hangs", async () => {
  const { root } = createTestProject();
  await runInGitShell(["--version"], { cwd: root }, readOutput);
  const shell = findShell();
  process.kill(shell, "SIGSTOP");
  const run = runInGitShell(["--version"], { cwd: root, timeoutMs: 100 }, readOutput);
  // The error may take about two seconds longer than the limit, as `stop` first waits for a
  // process id that the halted shell can't give. SIGCONT follows in any case, since later calls
  // may need this shell.
  await expect(run.finally(() => process.kill(shell, "SIGCONT"))).rejects.toThrow("git timed out.");
});

/**
 * Needs a shell that is already running: `pgrep` fails if it finds none, and `execFileSync` then
 * throws.
 */
function findShell(): number {
  const shells = execFileSync("pgrep", ["-P", String(process.pid), "-x", "sh"], { encoding: "utf8" });
  return Number(shells.split("\n")[0]);
}
