import { Worker } from "node:worker_threads";
import type { WorkerMessage } from "./serve-worker.ts";
import { getStopSignal, throwIfStopped } from "./stop-signal.ts";

/**
 * Runs a worker script, which calls `serveWorker`, in a thread of its own, and returns its result. Windows stay
 * responsive meanwhile: starting a program blocks the thread that starts it, longer if this process uses much memory.
 */
export async function runInWorker<Input, Result>(script: string, input: Input): Promise<Result> {
  throwIfStopped();
  const stopSignal = getStopSignal();
  const worker = new Worker(script, { workerData: input });
  const stop = () => worker.postMessage("stop");
  stopSignal?.addEventListener("abort", stop);
  const outcome = Promise.withResolvers<Result>();
  worker
    .on("message", (message: WorkerMessage<Result>) => {
      if ("log" in message) console.info(...message.log);
      else if ("failure" in message) outcome.reject(Object.assign(new Error(message.failure.message), message.failure));
      else outcome.resolve(message.result);
    })
    .on("error", outcome.reject)
    .on("exit", (exitCode) => outcome.reject(new Error(`A worker exited ${exitCode}.`)));
  try {
    return await outcome.promise;
  } finally {
    stopSignal?.removeEventListener("abort", stop);
    await worker.terminate();
    throwIfStopped();
  }
}
