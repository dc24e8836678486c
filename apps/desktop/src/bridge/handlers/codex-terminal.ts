import type { BridgeContext } from "../bridge-context.ts";
import { type CodexTerminalLimit, codexTerminalChannels } from "../contract/codex-terminal.ts";
import { fieldOf } from "../contract/event-readers.ts";

/** The service checks what pages send. */
export function serveCodexTerminal({ components, senders, serve }: BridgeContext): void {
  const { codexTerminal } = components;

  serve(codexTerminalChannels, {
    isAvailable: (event) => senders.isWebApplication(event) && codexTerminal.isAvailable(),
    open: async (request) => {
      try {
        return { ok: true, value: await codexTerminal.open(request) };
      } catch (error) {
        if (fieldOf(error, "code") !== "renderer_limit_reached") throw error;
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
}

async function unanswered(work: unknown): Promise<void> {
  await work;
}
