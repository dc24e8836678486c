import type { Selection } from "./selection.ts";

/** For a choice that people change quickly: shows it at once, and sends one change at a time, the newest last. */
export function createLatestChoice(send: (selection: Selection) => Promise<unknown>) {
  let wanted: Selection | null = null;
  return {
    /** The choice to show: the person's newest while it is being sent, else `kept`, the client's. */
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
