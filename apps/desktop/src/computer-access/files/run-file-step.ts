/*
 * Forks a worker for one step, sends it the request and waits for whichever comes first: the
 * answer, the worker's exit, the time limit or an abort. All but the abort settle the same
 * promise, where the first one wins and later ones have no effect.
 */
import { randomUUID } from "node:crypto";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { startTimeLimit, untilAborted, within } from "@orvane/forgebay-core/time-limit";
import type { PlatformUtilityProcessChild } from "../../platform/system.ts";
import type { FileSteps, StepReply } from "./file-steps.ts";

export interface FileStepOptions {
  forkWorker(): PlatformUtilityProcessChild;
  signal?: AbortSignal;
  timeoutMs: number;
}

export const STEP_TIMED_OUT = "step_timed_out";

const EXIT_TIMEOUT_MS = 2_000;

/**
 * Runs one step in a process of its own, so that a drive that doesn't answer can't block the client. Ends the process
 * before the promise settles.
 */
export async function runFileStep<Type extends keyof FileSteps>(
  type: Type,
  args: Parameters<FileSteps[Type]>[0],
  { forkWorker, signal, timeoutMs }: FileStepOptions,
): Promise<Awaited<ReturnType<FileSteps[Type]>>> {
  // Comes before the fork, so a step that is already stopped starts no process.
  signal?.throwIfAborted();
  const id = randomUUID();
  const worker = forkWorker();
  const reply = Promise.withResolvers<unknown>();
  const exited = Promise.withResolvers<void>();
  worker.on("message", (message) => {
    const answer = message as StepReply;
    if (answer.id !== id) return;
    if (answer.ok) reply.resolve(answer.value);
    else reply.reject(Object.assign(new Error(answer.error), { code: answer.code }));
  });
  // Without this, a worker that crashes would leave the caller waiting for the time limit. After
  // an answer, the rejection does nothing.
  worker.on("exit", () => {
    exited.resolve();
    reply.reject(new Error(`The ${type} worker exited.`));
  });
  const timeUp = () => reply.reject(new CodedError(`${type} timed out`, STEP_TIMED_OUT));
  const endLimit = startTimeLimit(timeoutMs, timeUp);
  worker.postMessage({ id, type, args });
  try {
    const outcome = signal ? untilAborted(reply.promise, signal) : reply.promise;
    return (await outcome) as Awaited<ReturnType<FileSteps[Type]>>;
  } finally {
    endLimit();
    worker.kill();
    // Gives the killed worker up to two seconds to go, so that callers can clean up its files
    // afterwards without it writing more.
    await within(exited.promise, EXIT_TIMEOUT_MS);
  }
}
