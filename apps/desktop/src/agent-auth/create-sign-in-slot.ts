import { untilAborted } from "@orvane/forgebay-core/time-limit";
import {
  createDesktopAgentAuthCanceledError,
  isDesktopAgentAuthCanceledError,
} from "../sign-in/desktop-agent-auth-cancellation.ts";

/** The signal and the callbacks that a running sign-in gets. */
export interface SignInRun<Progress = never> {
  signal: AbortSignal;
  onProgress(event: Progress): void;
  /** After this call, the sign-in can't be canceled. */
  onStoring(): void;
}

export interface SignInCall<Result, Progress = never> {
  /**
   * Identifies the account, the page and the method. A call with the same purpose joins the running sign-in. Any other
   * call cancels it, unless it is being stored, and waits for its end.
   */
  purpose: string;
  /** Whether `run` stores its result, or only returns it. */
  stores: boolean;
  onProgress?(event: Progress): void;
  run(run: SignInRun<Progress>): Promise<Result>;
  /** Stores a result that another call's `run` has only returned. */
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

/** One sign-in of an agent at a time, in the whole client: two quick clicks open one page and share its result. */
export function createSignInSlot<Result, Progress = never>() {
  let running: Operation<Result, Progress> | null = null;
  const waiting = new Set<AbortController>();
  return { prepare, signIn, cancel };

  /** Waits for what a sign-in needs before it can begin. The user can already cancel it meanwhile. */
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
      // Stores the result in a new run. Other calls that waited for the same result join that run.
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

  /**
   * Cancels the running sign-in, unless it is being stored, and all calls that wait to begin. Resolves when the sign-in
   * has ended, or to false if there was nothing to cancel.
   */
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
