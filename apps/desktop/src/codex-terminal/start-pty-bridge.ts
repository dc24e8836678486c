import { spawn } from "node:child_process";
import type { Readable, Writable } from "node:stream";
import type { ManagedCodexCommand } from "../managed-codex/build-managed-codex-command.ts";
import type { TerminalSize } from "./read-open-request.ts";

export type PtyBridge = ReturnType<typeof startPtyBridge>;

/** Runs a program in a terminal. Ending the helper ends the program, and so does the end of this process. */
export function startPtyBridge(
  helperPath: string,
  { args, command, env }: ManagedCodexCommand,
  { cols, cwd, rows }: TerminalSize & { cwd: string },
) {
  const size = ["--cols", String(cols), "--rows", String(rows)];
  const child = spawn(helperPath, [...size, "--", command, ...args], {
    cwd,
    env,
    stdio: ["pipe", "pipe", "pipe", "ignore", "pipe"],
  });
  const ended = Promise.withResolvers<{ exitCode: number | null; signal: NodeJS.Signals | null }>();
  child.on("error", ended.reject).on("close", (exitCode, signal) => ended.resolve({ exitCode, signal }));
  // `spawn` creates no pipes when the process has too many files open.
  const [input, output, diagnostics, , control] = (child.stdio ?? []) as unknown as [
    Writable | undefined,
    Readable | undefined,
    Readable | undefined,
    null,
    Writable | undefined,
  ];
  // Ignores errors from writing to a program that has just ended.
  for (const stream of [input, control]) stream?.on("error", () => {});

  return {
    /** The terminal's output. */
    output,
    diagnostics,
    /** Resolves when the program has ended and all its output was read. Rejects if the helper couldn't be started. */
    exited: ended.promise,
    type: (text: string) => input?.write(text),
    resize: ({ cols, rows }: TerminalSize) => control?.writable && control.write(`resize ${cols} ${rows}\n`),
    stop: () => child.kill("SIGTERM"),
  };
}
