import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { Store } from "../../model/store.ts";

/** Stores which conversation a terminal shows once the person says something there, so the workbench can reopen it. */
export function followNewThread({ clientThreadId, store }: { clientThreadId: unknown; store: Store }) {
  const sessionPaths = new Map<unknown, string>();
  return {
    hearAppServer(text: string): void {
      // The app server's messages name a thread when it is new, and when people resume it.
      if (!/^.{0,99}"thread":\{/.test(text)) return;
      const { params, result } = JSON.parse(text);
      const { id, path } = readRecord(readRecord(params ?? result).thread);
      // Threads that the CLI starts by itself, to find a title, have no file.
      if (readText(path)) sessionPaths.set(id, readText(path));
    },
    hearClient(text: string): void {
      // The second method is for commands, which people begin with "!".
      if (!/"(turn\/start|thread\/shellCommand)"/.test(text)) return;
      const { threadId } = readRecord(JSON.parse(text).params);
      const sessionPath = sessionPaths.get(threadId);
      const thread = store.model.threads.find(({ id }) => id === clientThreadId);
      // Ignores a conversation that belongs to another thread: in a terminal, people can resume that, too.
      const isKnown = store.model.threads.some(({ codex }) => codex?.threadId === threadId);
      if (!sessionPath || !thread || isKnown) return;
      store.change(() => {
        thread.codex = { threadId: String(threadId), sessionPath };
      });
    },
  };
}
