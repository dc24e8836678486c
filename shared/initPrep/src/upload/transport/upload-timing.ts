import { setTimeout as sleep } from "node:timers/promises";
import { createUploadAbortError } from "./upload-errors.ts";

/** How long a transfer waits. Tests wait less. */
export interface UploadTiming {
  /** Limits the time until the connection is established, including TLS. */
  connectTimeoutMs: number;
  /** Limits the time without any traffic, and the wait for the answer once everything was sent. */
  idleTimeoutMs: number;
  /** Waits between two attempts. Fails as soon as the signal fires. */
  wait(durationMs: number, signal?: AbortSignal | null): Promise<void>;
}

export const UPLOAD_TIMING: UploadTiming = {
  connectTimeoutMs: 10_000,
  idleTimeoutMs: 60_000,
  wait: sleepWithSignal,
};

export async function sleepWithSignal(durationMs: number, signal?: AbortSignal | null): Promise<void> {
  try {
    await sleep(durationMs, undefined, { signal: signal ?? undefined });
  } catch {
    throw signal?.reason ?? createUploadAbortError();
  }
}

const UPLOAD_RETRY_BASE_DELAY_MS = 1_000;
const UPLOAD_RETRY_MAX_DELAY_MS = 30_000;

/** Grows with each failed attempt. Varies at random, so that requests that failed together don't retry together. */
export function calculateRetryDelayMs(failedAttempt: number): number {
  const delay = Math.min(UPLOAD_RETRY_MAX_DELAY_MS, UPLOAD_RETRY_BASE_DELAY_MS * 2 ** Math.max(0, failedAttempt - 1));
  return Math.round(delay * (0.75 + Math.random() / 2));
}
