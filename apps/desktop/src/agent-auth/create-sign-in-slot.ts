import { untilAborted } from "@orvane/forgebay-core/time-limit";
import {
  createDesktopAgentAuthCanceledError,
  isDesktopAgentAuthCanceledError,
} from "../sign-in/desktop-agent-auth-cancellation.ts";

/** What a running sign-in works with. */
export interface SignInRun<Progress = never> {
  signal: AbortSignal;
  onProgress(event: Progress): void;
  /** From here on it can't be canceled. */
  onStoring(): void;
}

export interface SignInCall<Result, Progress = never> {
  /** Who signs in, from where and by what: the same again shares a running sign-in, and anything else ends it. */
  purpose: string;
  /** Whether its result is kept, or only handed back. */
  stores: boolean;
  onProgress?(event: Progress): void;
  run(run: SignInRun<Progress>): Promise<Result>;
  /** Keeps what another call was only handed. */
  store(captured: Result): Promise<Result>;
}

interface Operation<Result, Progress> {
  purpose: string;
  stores: boolean;
  isCancelable: boolean;
  canceling: AbortController;
  latestProgress: { event: Progress } | null;
  listeners: ((event: Progress) => void)[];
  outcome: Promise<Result>;
}

/** One sign-in of an agent at a time, in the whole client: two quick clicks open one page and share what comes of it. */
export function createSignInSlot<Result, Progress = never>() {
  let running: Operation<Result, Progress> | null = null;
  const waiting = new Set<AbortController>();
  return { prepare, signIn, cancel };

  /** Waits for what a sign-in needs before it can begin. The person may cancel it there already. */
  async function prepare<Needed>(needed: Promise<Needed>): Promise<Needed> {
    const canceling = new AbortController();
    waiting.add(canceling);
    try {
      return await untilAborted(needed, canceling.signal);
    } finally {
      waiting.delete(canceling);
    }
  }

  async function signIn(call: SignInCall<Result, Progress>): Promise<Result> {
    const { onProgress, purpose, stores } = call;
    let { run } = call;
    for (;;) {
      const operation = running;
      if (!operation) return start({ ...call, run });
      if (operation.purpose !== purpose) {
        if (operation.isCancelable) operation.canceling.abort();
        await prepare(operation.outcome.catch(() => {}));
        continue;
      }
      if (onProgress) follow(operation, onProgress);
      const result = await operation.outcome;
      if (operation.stores || !stores) return result;
      // Others who waited for the same result follow this one in turn.
      run = async ({ onStoring }) => {
        onStoring();
        return call.store(result);
      };
    }
  }

  function start({ onProgress, purpose, run, stores }: SignInCall<Result, Progress>): Promise<Result> {
    const { promise: outcome, resolve } = Promise.withResolvers<Result>();
    const operation: Operation<Result, Progress> = {
      purpose,
      stores,
      isCancelable: true,
      canceling: new AbortController(),
      latestProgress: null,
      listeners: onProgress ? [onProgress] : [],
      outcome,
    };
    running = operation;
    const result = run({
      signal: operation.canceling.signal,
      onProgress(event) {
        operation.latestProgress = { event };
        for (const listener of operation.listeners) listener(event);
      },
      onStoring() {
        operation.isCancelable = false;
      },
    });
    resolve(
      result.finally(() => {
        running = null;
      }),
    );
    return outcome;
  }

  /** Waits until the running sign-in has ended. False when there is none, or it is storing its result already. */
  async function cancel(): Promise<boolean> {
    const operation = running;
    const wasWaiting = waiting.size > 0;
    for (const canceling of waiting) canceling.abort(createDesktopAgentAuthCanceledError());
    if (!operation?.isCancelable) return wasWaiting;
    operation.canceling.abort();
    await operation.outcome.catch((error: unknown) => {
      if (!isDesktopAgentAuthCanceledError(error)) throw error;
    });
    return true;
  }
}

function follow<Progress>(
  { latestProgress, listeners }: Operation<unknown, Progress>,
  listener: (event: Progress) => void,
): void {
  listeners.push(listener);
  if (latestProgress) listener(latestProgress.event);
}
