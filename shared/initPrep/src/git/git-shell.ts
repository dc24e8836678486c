import { spawn } from "node:child_process";
import { mkdtempSync, rmSync } from "node:fs";
import type { Socket } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { createInterface } from "node:readline";
import { isOwnFolder } from "@orvane/forgebay-core/own-folder";
import { withAbsolutePath } from "@orvane/forgebay-core/start-program";

/** The shell's exit code if a program or its folder is missing. */
export const NOT_STARTED = 127;

/** A small shell that keeps running, and starts programs. Callers have to quote the commands. */
export interface GitShell {
  /** The environment with which the shell was started. */
  env: NodeJS.ProcessEnv;
  /** Holds the input and output files of the programs. */
  folder: string;
  /** `id` must be unique. */
  start(id: number, command: string, options: { files: string; ownGroup: boolean }): ShellRun;
  /** Ends the shell, which first waits for the programs that still run. */
  leave(): void;
}

export interface ShellRun {
  /** Resolves once the program can get signals. Never resolves if it isn't started. */
  begun: Promise<void>;
  /** Gives the exit code. */
  ended: Promise<number>;
  /** With `ownGroup`, also reaches processes that the program has left running. */
  signal(name: NodeJS.Signals): void;
}

interface Listener {
  begin(pid: number): void;
  end(exitCode: number): void;
  signal(name: NodeJS.Signals): void;
}

let shell: GitShell | undefined;

export function useGitShell(): GitShell {
  // The system deletes temporary files after some days. Another user could then create the folder again, and redirect
  // git's output.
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
  // If too many files are open, there are no pipes.
  if (child.stdin) {
    createInterface({ input: child.stdout }).on("line", (line) => {
      const [id, event, value] = line.split(" ");
      const run = running.get(Number(id));
      if (event === "pid") run?.begin(Number(value));
      else if (event === "end") run?.end(Number(value));
    });
    // The shell ends with this process, and doesn't keep it running.
    for (const stream of [child.stdin, child.stdout]) (stream.on("error", () => {}) as Socket).unref();
  }
  // The shell deletes the folder however this process ends. So it ignores Ctrl+C, which the terminal sends to both.
  write(`trap 'wait; [ ! -O "$1" ] || rm -rf "$1"' EXIT; trap : HUP INT\n`);
  const opened: GitShell = { env, folder, leave, start };
  return opened;

  function start(id: number, command: string, { files, ownGroup }: { files: string; ownGroup: boolean }): ShellRun {
    const begun = Promise.withResolvers<void>();
    const ended = Promise.withResolvers<number>();
    let target = 0;
    const signal = (name: NodeJS.Signals) => {
      // Once the program has ended, another process may have its id.
      if (target === 0 || !(ownGroup || running.has(id))) return;
      try {
        process.kill(target, name);
      } catch {
        // The program has ended.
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
    // If the system has no room for one more process, the first trap reports the end. `jobs` makes the shell forget
    // processes that have ended: some shells keep them in their list of jobs until they have shown it.
    write(`{
      trap "echo ${id} end ${NOT_STARTED}" EXIT
      (${command} || exit ${NOT_STARTED}) ${files} &
      echo "${id} pid $!"; wait $!; trap "echo ${id} end $?" EXIT
    } & jobs >/dev/null\n`);
    return { begun: begun.promise, ended: ended.promise, signal };
  }
}
