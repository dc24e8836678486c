import type { PageChannel } from "../chromium/page-channel.ts";

const PATIENCE_MS = 5_000;

/**
 * Emits "unresponsive" when a page answers no input for too long, and "responsive" when it answers again. A page that
 * is slow, but keeps answering, isn't stuck.
 */
export function watchAnswers(
  channel: PageChannel,
  emit: (event: "responsive" | "unresponsive") => void,
): Pick<PageChannel, "send"> {
  let unanswered = 0;
  let isStuck = false;
  let patience: NodeJS.Timeout | undefined;
  return {
    send: async (method, parameters) => {
      unanswered++;
      if (unanswered === 1) wait();
      try {
        return await channel.send(method, parameters);
      } finally {
        unanswered--;
        clearTimeout(patience);
        if (isStuck) emit("responsive");
        isStuck = false;
        if (unanswered > 0) wait();
      }
    },
  };

  function wait(): void {
    patience = setTimeout(() => {
      isStuck = true;
      emit("unresponsive");
    }, PATIENCE_MS);
  }
}
