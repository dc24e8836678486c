import { readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { Store } from "../../model/store.ts";

/** Lets the workbench find a thread again that began in a terminal, from the first thing that the person says there. */
export function followNewThread({ clientThreadId, store }: { clientThreadId: unknown; store: Store }) {
  const sessionPaths = new Map<unknown, string>();
  return {
    hearAppServer(text: string): void {
      if (!text.includes('"thread/started"')) return;
      const { id, path } = readRecord(readRecord(JSON.parse(text).params).thread);
      // The CLI has threads of its own, to find a title; they have no file.
      if (readText(path)) sessionPaths.set(id, readText(path));
    },
    hearClient(text: string): void {
      if (!text.includes('"turn/start"')) return;
      const { threadId } = readRecord(JSON.parse(text).params);
      const sessionPath = sessionPaths.get(threadId);
      const thread = store.model.threads.find(({ id }) => id === clientThreadId);
      if (!sessionPath || !thread || thread.codex) return;
      store.change(() => {
        thread.codex = { threadId: String(threadId), sessionPath };
      });
    },
  };
}
