import type { Selection } from "./selection.ts";

/** Sends a choice that people change quickly: one at a time, the newest last, and shows it at once. */
export function createLatestChoice(send: (selection: Selection) => Promise<unknown>) {
  let wanted: Selection | null = null;
  return {
    /** What the person sees, given what the client keeps. */
    read: (kept: Selection): Selection => wanted ?? kept,

    async choose(selection: Selection): Promise<void> {
      const isSending = wanted !== null;
      wanted = selection;
      if (isSending) return;
      try {
        for (let sent = null; sent !== wanted; ) {
          sent = wanted;
          await send(sent);
        }
      } finally {
        wanted = null;
      }
    },
  };
}
