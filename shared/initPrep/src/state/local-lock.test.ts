/*
 * Tests the lock file that keeps other programs out of a project's init, with real child processes
 * as running, ended and competing holders. `createLocked` prepares a lock file and returns
 * `acquire` and `release` for its project. The count of holders lives in this process under the
 * file's path, so a case that needs a fresh count needs a project of its own.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { uptime } from "node:os";
import { basename, dirname } from "node:path";
import { resolveDesktopInitLocalLockPath } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, onTestFinished, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { acquireLocalLock, releaseLocalLock } from "./local-lock.ts";

/**
 * Without `content` there is a folder but no lock file; an empty string does create a file, which
 * counts as abandoned.
 */
function createLocked(content?: string) {
  const project = { accountScope: null, homeDir: createTestProject().root, projectId: "shop-1" };
  const path = resolveDesktopInitLocalLockPath(project);
  mkdirSync(dirname(path), { recursive: true });
  if (content !== undefined) writeFileSync(path, content);
  return {
    path,
    acquire: (options?: { skipIfHeld: boolean }) =>
      acquireLocalLock({ ...project, repoRoot: "/work/shop", ...options }),
    release: () => releaseLocalLock(project),
  };
}

/**
 * Killed when the test finishes, because a child with a timer or an open stdin wouldn't end by
 * itself.
 */
function startProcess(code: string, ...args: string[]): ChildProcess {
  const child = spawn(process.execPath, ["--input-type=module", "-e", code, ...args], { stdio: ["pipe", "pipe", 2] });
  onTestFinished(() => void child.kill("SIGKILL"));
  return child;
}

async function endedProcessId(): Promise<number> {
  const child = startProcess("");
  await once(child, "exit");
  return child.pid!;
}

test("the operations of one program share the lock, and the last one releases it", async () => {
  const { acquire, path, release } = createLocked();
  await acquire();
  expect(JSON.parse(readFileSync(path, "utf8"))).toEqual({
    version: 2,
    surface: "desktop",
    pid: process.pid,
    processIdentity: process.execPath,
    cwd: "/work/shop",
    action: "local_prep",
    args: [],
    startedAt: expect.any(String),
  });
  // Returns null without raising the count, so the two plain calls need just two releases: 1, 2,
  // 1, 0.
  expect(await acquire({ skipIfHeld: true })).toBeNull();
  await acquire();
  await release();
  expect(readdirSync(dirname(path))).toEqual(["desktop-init.lock.json"]);
  await release();
  expect(existsSync(dirname(path))).toBe(false);
});

test("a running program's lock stays, an abandoned one is taken over", async () => {
  const other = JSON.stringify({ pid: process.ppid });
  const held = createLocked(other);
  await expect(held.acquire()).rejects.toThrow(`(pid ${process.ppid})`);
  expect(await held.acquire({ skipIfHeld: true })).toBeNull();
  // Nothing was acquired here, so the release finds a foreign pid and has to leave the file alone.
  await held.release();
  expect(readFileSync(held.path, "utf8")).toBe(other);

  const { pid } = startProcess("setInterval(() => {}, 1000)");
  // When the machine started: a lock from before that can't belong to a process running now, even
  // if its pid is in use again.
  const start = new Date(Date.now() - uptime() * 1000);
  const oldLock = { pid, processIdentity: "/opt/Orvane/orvane", startedAt: new Date(start.getTime() - 60_000) };
  // Each variant takes away one sign that the pid was reused: the program's file name matches, the
  // lock is younger than the machine's start, or the identity is unknown. One remaining sign isn't
  // enough to take the lock over.
  for (const lock of [
    { ...oldLock, processIdentity: `/tmp/.mount_1/${basename(process.execPath)}` },
    { ...oldLock, startedAt: new Date(start.getTime() + 1_000) },
    { ...oldLock, processIdentity: undefined },
  ]) {
    await expect(createLocked(JSON.stringify(lock)).acquire()).rejects.toThrow(`(pid ${pid})`);
  }

  // In order: a reused pid, an ended process, our own pid without a holder in this process, an
  // empty file, and a pid that isn't a number.
  const abandoned = [
    JSON.stringify(oldLock),
    JSON.stringify({ pid: await endedProcessId() }),
    JSON.stringify({ pid: process.pid }),
    "",
    '{"pid":"1"}',
  ];
  for (const content of abandoned) {
    const { acquire, path } = createLocked(content);
    expect(await acquire({ skipIfHeld: true })).toBe(path);
    // Neither the draft nor the file for taking turns may stay behind.
    expect(readdirSync(dirname(path))).toEqual(["desktop-init.lock.json"]);
  }
});

test("only one of several programs gets an abandoned lock", async () => {
  const { path } = createLocked(JSON.stringify({ pid: await endedProcessId() }));
  // Climbs from the lock file to the home folder, from which the children resolve the same path.
  // The number of steps has to match the depth of that path.
  const homeDir = dirname(dirname(dirname(dirname(dirname(path)))));
  // Reports "ready;" after the import, so that loading time doesn't decide the race, then tries
  // once when told to.
  const code = `
    import { acquireLocalLock } from ${JSON.stringify(new URL("local-lock.ts", import.meta.url).href)};
    process.stdout.write("ready;");
    process.stdin.once("data", async () => {
      const project = { accountScope: null, homeDir: process.argv[1], projectId: "shop-1", repoRoot: "/" };
      process.stdout.write(await acquireLocalLock(project).then(() => "got it;", () => "refused;"));
    });`;
  const programs = Array.from({ length: 4 }, () => startProcess(code, homeDir));
  const read = async (program: ChildProcess) => String((await once(program.stdout!, "data"))[0]);
  await Promise.all(programs.map(read));
  // Listens before "go" is sent, or a quick answer could be missed.
  const answers = programs.map(read);
  for (const program of programs) program.stdin!.write("go");
  // Sorted because any of them may win. The winner's open stdin keeps it running, so the others
  // meet a live holder.
  expect((await Promise.all(answers)).sort()).toEqual(["got it;", "refused;", "refused;", "refused;"]);
});
