/*
 * Passes terminal requests from pages to the terminal component. Opening a terminal also ties the
 * component to the life of the page. The result of an open is wrapped so that the page can tell a
 * reached limit from success, while other failures reject. The requests that follow an open wait
 * for the component but return nothing.
 */
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import type { BridgeContext } from "../bridge-context.ts";
import { type CodexTerminalLimit, codexTerminalChannels } from "../contract/codex-terminal.ts";
import { fieldOf } from "../contract/event-readers.ts";

/** Passes on what pages send without checking it: the component does that. */
export function serveCodexTerminal({ components, senders, serve }: BridgeContext): void {
  const { codexTerminal } = components;
  // Holds pages weakly, so remembering one does not keep it in memory.
  const followed = new WeakSet<PlatformWebContents>();

  serve(codexTerminalChannels, {
    isAvailable: (event) => senders.isWebApplication(event) && codexTerminal.isAvailable(),
    open: async (request, { sender }) => {
      // Comes before the open, so that a page that goes away while its terminal is still starting
      // also causes a detach.
      follow(sender);
      try {
        return { ok: true, value: await codexTerminal.open(request) };
      } catch (error) {
        if (fieldOf(error, "code") !== "renderer_limit_reached") throw error;
        // Copies just these three fields, so the rest of the error, such as its stack, is not
        // returned to the page.
        const { code, message, candidate } = error as CodexTerminalLimit;
        return { ok: false, error: { code, message, candidate } };
      }
    },
    input: (request) => unanswered(codexTerminal.input(request)),
    resize: (request) => unanswered(codexTerminal.resize(request)),
    detach: (request) => unanswered(codexTerminal.detach(request)),
    close: (request) => unanswered(codexTerminal.close(request)),
    closeThread: (request) => unanswered(codexTerminal.closeThread(request)),
    closeAll: () => unanswered(codexTerminal.closeAll()),
  });

  /** Detaches all terminals when the page is reloaded or closed, since the page itself no longer can. */
  function follow(page: PlatformWebContents): void {
    if (followed.has(page)) return;
    followed.add(page);
    // Waits for the navigation to take place. Its start would be too early, as the page may stay
    // where it is.
    page.on("did-navigate", codexTerminal.detachAll);
    page.on("destroyed", codexTerminal.detachAll);
  }
}

/**
 * Drops the component's result, so the page gets undefined, but a rejection still gets through
 * because the work is awaited.
 */
async function unanswered(work: unknown): Promise<void> {
  await work;
}
