import type { PageChannel } from "../chromium/page-channel.ts";
import type { PageTarget } from "../chromium/page-targets.ts";
import { createEvent } from "../create-event.ts";

const PATIENCE_MS = 5_000;
const RETRY_MS = 250;

interface UnloadingDeps {
  target: Promise<PageTarget>;
  channel: PageChannel;
  emit(event: "unresponsive" | "will-prevent-unload", ...args: unknown[]): void;
}

export interface Unloading {
  /** Asks the page to close. Resolves to false if it refuses. */
  requestClose(): Promise<boolean>;
}

/** Answers the page's dialogs, among them the one with which it tries to keep people from leaving. */
export function createUnloading({ target, channel, emit }: UnloadingDeps): Unloading {
  let onRefusal = () => {};
  let retry: NodeJS.Timeout | undefined;
  channel.on("Page.javascriptDialogOpening", ({ type }) => void answer(type));

  return {
    requestClose: async () => {
      const patience = setTimeout(emit, PATIENCE_MS, "unresponsive");
      const refused = new Promise<false>((resolve) => {
        onRefusal = () => resolve(false);
      });
      channel.post("Page.close");
      // Shortly after a refusal, Chromium may ignore the next close request.
      retry = setInterval(() => channel.post("Page.close"), RETRY_MS);
      const ended = target.then(async (page) => {
        await page.ended;
        return true;
      });
      try {
        return await Promise.race([refused, ended]);
      } finally {
        clearTimeout(patience);
        clearInterval(retry);
      }
    },
  };

  async function answer(type: string): Promise<void> {
    // Nobody sits in front of a headless page: notices are accepted, and questions refused.
    let accept = type === "alert";
    if (type === "beforeunload") {
      clearInterval(retry);
      const event = createEvent();
      emit("will-prevent-unload", event);
      accept = event.defaultPrevented;
    }
    await channel.send("Page.handleJavaScriptDialog", { accept }).catch(() => {});
    if (type === "beforeunload" && !accept) onRefusal();
  }
}
