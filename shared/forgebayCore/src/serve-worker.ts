import { parentPort, workerData } from "node:worker_threads";
import { errorMessage } from "./describe-error.ts";
import { isObject } from "./read-value.ts";
import { runUntilStopped } from "./stop-signal.ts";

export type WorkerMessage<Result> =
  | { result: Result }
  /** With what the error tells about itself. */
  | { failure: { message: string } }
  | { log: unknown[] };

/** The other side of `runInWorker`: does the job for which the thread was started. What it takes and gives is plain data. */
export function serveWorker<Input, Result>(job: (input: Input) => Promise<Result>): void {
  // Electron would take every *.asar file of people's projects for a folder.
  process.noAsar = true;
  const port = parentPort!;
  const post = (message: WorkerMessage<Result>) => port.postMessage(message);
  // The client's log hears only the main thread.
  console.info = (...log) => post({ log });
  const controller = new AbortController();
  port.once("message", () => controller.abort(new Error("The worker was stopped.")));
  runUntilStopped(controller.signal, () => job(workerData)).then(
    (result) => post({ result }),
    (error: unknown) => post({ failure: { ...(isObject(error) && error), message: errorMessage(error) } }),
  );
}
