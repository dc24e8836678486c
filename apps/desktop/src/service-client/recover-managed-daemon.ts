import type { ManagedDaemonIdentity } from "@orvane/forgebay-core/machine-protocols/control-grant";
import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { readText } from "@orvane/forgebay-core/read-value";
import { delay } from "@orvane/forgebay-core/time-limit";
import type { AccountConnection } from "./account-connection.ts";
import { callWithTimeLimit } from "./call-convex-viewer-function.ts";

/** Waking or repairing a machine takes minutes. */
export const MANAGED_DAEMON_CONNECT_INFO_REQUEST_TIMEOUT_MS = 5 * 60_000;
export const MANAGED_DAEMON_WAKING_TIMEOUT_MS = 5 * 60_000;
export const MANAGED_DAEMON_NOT_READY_CODE = "managed_daemon_not_ready";
const DEFAULT_WAKING_POLL_MS = 1_000;

/** Why the backend is asked to wake a machine. */
export type ManagedDaemonWakeSource = "desktop_local_preview" | "desktop_workbench_open";

export interface ManagedDaemonRecovery {
  target: ManagedDaemonIdentity;
  allowWake: boolean;
  wakeSource?: ManagedDaemonWakeSource | null;
  requestId: string;
  /** Ends the waiting for a machine that wakes up. */
  signal?: AbortSignal;
}

interface RecoverAnswer {
  ok?: unknown;
  code?: unknown;
  message?: unknown;
  status?: unknown;
  retryAfterMs?: unknown;
  detail?: unknown;
  instanceId?: unknown;
  providerInstanceId?: unknown;
}

/** Has the backend repair or wake a machine, and returns once the very same machine runs. */
export async function recoverManagedDaemon(
  use: AccountConnection["use"],
  { allowWake, requestId, signal, target, wakeSource }: ManagedDaemonRecovery,
): Promise<void> {
  const request = {
    instanceId: target.instanceId,
    intent: "proxy",
    requestId,
    allowWake,
    ...(allowWake && wakeSource && { wakeSource }),
    expectedProvider: target.provider,
    expectedProviderInstanceId: target.providerInstanceId,
  };
  const deadline = performance.now() + MANAGED_DAEMON_WAKING_TIMEOUT_MS;
  for (;;) {
    const answer = await ask(request);
    if (answer.ok === false && answer.code === MANAGED_DAEMON_NOT_READY_CODE) {
      throw new Error(quoteAnswer(readText(answer.message)) || "This box is not ready yet.");
    }
    if (answer.ok !== true || answer.status !== "waking") {
      if (isRunning(answer, target)) return;
      throw new Error(quoteAnswer(readText(answer.detail)) || "This box could not be reached.");
    }
    if (performance.now() >= deadline) {
      throw new Error(quoteAnswer(readText(answer.detail)) || "Managed daemon stayed in waking state too long.");
    }
    await delay(readWaitMs(answer.retryAfterMs));
    signal?.throwIfAborted();
  }

  /** Uses the current connection each time: one that an account switch has closed would never answer. */
  async function ask(request: object): Promise<RecoverAnswer> {
    const answer = await use((connection) =>
      callWithTimeLimit(
        connection,
        "action",
        "managedDaemonTickets:recoverForInstanceForViewer",
        request,
        MANAGED_DAEMON_CONNECT_INFO_REQUEST_TIMEOUT_MS,
      ),
    );
    return (answer ?? {}) as RecoverAnswer;
  }
}

/** False for a machine that was replaced meanwhile and has other ids: the caller must ask for a new target. */
function isRunning(answer: RecoverAnswer, target: ManagedDaemonIdentity): boolean {
  return (
    answer.ok === true &&
    answer.status === "running" &&
    answer.instanceId === target.instanceId &&
    answer.providerInstanceId === target.providerInstanceId
  );
}

function readWaitMs(retryAfterMs: unknown): number {
  return Number.isFinite(retryAfterMs) ? Math.max(0, Math.round(retryAfterMs as number)) : DEFAULT_WAKING_POLL_MS;
}
