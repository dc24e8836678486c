import type { Thread } from "../model/model.ts";
import type { Store } from "../model/store.ts";

const ANSWER_MS = 1_500;
const ANSWER =
  "I am the practice agent of the service on this computer: I answer, but I look at nothing and change no code. “Terminal” runs commands that begin with “!”. Connect the client to the real service to have the work done.";

/** Answers what people write in a thread's text field, since no coding agent gets that. */
export function createPracticeAgent(store: Store): { close(): void } {
  const timers = new Map<string, NodeJS.Timeout>();
  const stopWatching = store.watch(() => {
    for (const thread of store.model.threads) {
      if (thread.status === "working" && thread.entries.at(-1)?.kind === "request" && !timers.has(thread.id)) {
        begin(thread);
      }
    }
  });

  return {
    close() {
      stopWatching();
      for (const timer of timers.values()) clearTimeout(timer);
    },
  };

  function begin(thread: Thread): void {
    const answer = (): void => {
      timers.delete(thread.id);
      store.change(() => {
        const at = Date.now();
        thread.entries.push({ kind: "answer", at, text: ANSWER });
        const next = thread.queue?.shift();
        if (next) thread.entries.push({ ...next, at });
        Object.assign(thread, { status: next ? "working" : "ready", updatedAt: at });
      });
    };
    timers.set(thread.id, setTimeout(answer, ANSWER_MS).unref());
  }
}
