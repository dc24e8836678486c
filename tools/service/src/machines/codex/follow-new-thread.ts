import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { Store } from "../../model/store.ts";

/** Lets the workbench find the conversation in a terminal again, from the first thing that the person says there. */
export function followNewThread({ clientThreadId, store }: { clientThreadId: unknown; store: Store }) {
  const sessionPaths = new Map<unknown, string>();
  return {
    hearAppServer(text: string): void {
      // It tells of new threads, and answers with those in which people talk on.
      if (!/^.{0,99}"thread":\{/.test(text)) return;
      const { params, result } = JSON.parse(text);
      const { id, path } = readRecord(readRecord(params ?? result).thread);
      // The CLI has threads of its own, to find a title; they have no file.
      if (readText(path)) sessionPaths.set(id, readText(path));
    },
    hearClient(text: string): void {
      // The second one brings what begins with "!".
      if (!/"(turn\/start|thread\/shellCommand)"/.test(text)) return;
      const { threadId } = readRecord(JSON.parse(text).params);
      const sessionPath = sessionPaths.get(threadId);
      const thread = store.model.threads.find(({ id }) => id === clientThreadId);
      // From one terminal, people can also talk on in another thread's conversation.
      const isKnown = store.model.threads.some(({ codex }) => codex?.threadId === threadId);
      if (!sessionPath || !thread || isKnown) return;
      store.change(() => {
        thread.codex = { threadId: String(threadId), sessionPath };
      });
    },
  };
}
