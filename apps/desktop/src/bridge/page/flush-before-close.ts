import { shellExchanges } from "../contract/shell.ts";
import { createSubscriptions, isListener, neverSubscribed, type Unsubscribe } from "./listeners.ts";
import { type PageIpc, pageObject } from "./page-object.ts";

/** Saves pending work before the window closes. Returns false, or throws, if it can't. */
type FlushListener = () => unknown;

/** Answers the main process before a window closes, also for a page that has nothing to save. */
export function answerFlushBeforeClose(ipc: PageIpc) {
  const listeners = createSubscriptions<FlushListener>();
  const { completeFlushBeforeClose, flushBeforeCloseRequested } = pageObject(shellExchanges, ipc);

  flushBeforeCloseRequested(({ requestId }) => {
    const work = listeners.current().map(({ listener }) => Promise.resolve().then(() => listener()));
    if (work.length === 0) {
      completeFlushBeforeClose({ ok: true, requestId });
      return;
    }
    void Promise.allSettled(work).then((results) => {
      const ok = results.every((result) => result.status === "fulfilled" && result.value !== false);
      completeFlushBeforeClose({ ok, requestId });
    });
  });

  return {
    subscribeBeforeCloseFlushRequest: (listener: FlushListener): Unsubscribe =>
      isListener(listener) ? listeners.add(listener, undefined) : neverSubscribed,
  };
}
