import type { PageChannel } from "../chromium/page-channel.ts";

const PATIENCE_MS = 5_000;

/** Tells when a page takes too long over what a person does, and when it's back. */
export function watchAnswers(
  channel: PageChannel,
  emit: (event: "responsive" | "unresponsive") => void,
): Pick<PageChannel, "send"> {
  return {
    send: async (method, parameters) => {
      let isLate = false;
      const patience = setTimeout(() => {
        isLate = true;
        emit("unresponsive");
      }, PATIENCE_MS);
      try {
        return await channel.send(method, parameters);
      } finally {
        clearTimeout(patience);
        if (isLate) emit("responsive");
      }
    },
  };
}
