import { parentPort, workerData } from "node:worker_threads";
import { errorMessage } from "./describe-error.ts";
import { isObject } from "./read-value.ts";
import { runUntilStopped } from "./stop-signal.ts";

export type WorkerMessage<Result> =
  | { result: Result }
  /** Also has the error's own fields, such as `code`. */
  | { failure: { message: string } }
  | { log: unknown[] };

/**
 * The other side of `runInWorker`: does the job for which the thread was started. Its input and result are plain data.
 */
export function serveWorker<Input, Result>(job: (input: Input) => Promise<Result>): void {
  // Keeps Electron from treating *.asar files in people's projects as folders.
  process.noAsar = true;
  const port = parentPort!;
  const post = (message: WorkerMessage<Result>) => port.postMessage(message);
  // Hands log messages to the main thread: only what it writes gets into the client's log.
  console.info = (...log) => post({ log });
  const controller = new AbortController();
  port.once("message", () => controller.abort(new Error("The worker was stopped.")));
  runUntilStopped(controller.signal, () => job(workerData)).then(
    (result) => post({ result }),
    (error: unknown) => post({ failure: { ...(isObject(error) && error), message: errorMessage(error) } }),
  );
}
