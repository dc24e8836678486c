import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { isOwnFolder } from "@orvane/forgebay-core/own-folder";
import { withAbsolutePath } from "@orvane/forgebay-core/start-program";

/** What a shell answers where a program or its folder is missing. */
export const NOT_STARTED = 127;

/** A small shell that stays. What it is to run must come quoted. */
export interface GitShell {
  /** The variables with which it began. */
  env: NodeJS.ProcessEnv;
  /** Holds the files of what runs. */
  folder: string;
  /** `id` is this run's alone. */
  start(id: number, command: string, options: { files: string; ownGroup: boolean }): ShellRun;
  /** What runs still comes to its end. */
  leave(): void;
}

export interface ShellRun {
  /** Once there is something to signal, or never. */
  begun: Promise<void>;
  /** Gives the exit code. */
  ended: Promise<number>;
  /** Also reaches what a group has left behind. */
  signal(name: NodeJS.Signals): void;
}

interface Listener {
  begin(pid: number): void;
  end(exitCode: number): void;
  signal(name: NodeJS.Signals): void;
}

let shell: GitShell | undefined;

export function useGitShell(): GitShell {
  // The system clears away what lies among its temporary files for days. Whoever makes the folder anew could lead git's
  // answers elsewhere.
  if (shell && !isOwnFolder(shell.folder)) shell.leave();
  shell ??= openShell();
  return shell;
}

function openShell(): GitShell {
  const env = withAbsolutePath(process.env);
  const folder = mkdtempSync(join(tmpdir(), "git-shell-"));
  const running = new Map<number, Listener>();
  const child = spawn("/bin/sh", ["-s", folder], { cwd: "/", env, stdio: ["pipe", "pipe", "ignore"] });
  const write = (text: string) => void child.stdin?.write(text);
  const leave = () => {
    if (shell === opened) shell = undefined;
    child.stdin?.end();
  };
  const endRuns = () => {
    for (const { signal } of running.values()) signal("SIGTERM");
  };
  process.once("exit", endRuns);
  const close = () => {
    process.removeListener("exit", endRuns);
    leave();
    if (isOwnFolder(folder)) rmSync(folder, { recursive: true, force: true });
    for (const { end } of running.values()) end(NOT_STARTED);
  };
  child.on("error", close).on("exit", leave).on("close", close).unref();
  // With too many files open there are no pipes.
  if (child.stdin) {
    createInterface({ input: child.stdout }).on("line", (line) => {
      const [id, event, value] = line.split(" ");
      const run = running.get(Number(id));
      if (event === "pid") run?.begin(Number(value));
      else if (event === "end") run?.end(Number(value));
    });
    // It ends with this process, and doesn't hold up its end.
    for (const stream of [child.stdin, child.stdout]) (stream.on("error", () => {}) as Socket).unref();
  }
  // However this process ends, it leaves nothing behind. Ctrl+C reaches both of them.
  write(`trap 'wait; [ ! -O "$1" ] || rm -rf "$1"' EXIT; trap : HUP INT\n`);
  const opened: GitShell = { env, folder, leave, start };
  return opened;

  function start(id: number, command: string, { files, ownGroup }: { files: string; ownGroup: boolean }): ShellRun {
    const begun = Promise.withResolvers<void>();
    const ended = Promise.withResolvers<number>();
    let target = 0;
    const signal = (name: NodeJS.Signals) => {
      // Another program may get the number of one that has ended.
      if (target === 0 || !(ownGroup || running.has(id))) return;
      try {
        process.kill(target, name);
      } catch {
        // It has ended.
      }
    };
    running.set(id, {
      begin(pid) {
        target = ownGroup ? -pid : pid;
        begun.resolve();
      },
      end(exitCode) {
        running.delete(id);
        ended.resolve(exitCode);
      },
      signal,
    });
    // There may be no room for one more process: then the first trap tells. `jobs` lets go of those that have ended: small
    // shells keep them until somebody asks.
    write(`{
      trap "echo ${id} end ${NOT_STARTED}" EXIT
      (${command} || exit ${NOT_STARTED}) ${files} &
      echo "${id} pid $!"; wait $!; trap "echo ${id} end $?" EXIT
    } & jobs >/dev/null\n`);
    return { begun: begun.promise, ended: ended.promise, signal };
  }
}
