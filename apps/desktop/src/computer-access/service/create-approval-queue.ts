import type { ComputerAccessApprovalAnswer } from "../computer-access-approval-answer.ts";
import type { ComputerAccessRequest } from "../computer-access-request.ts";
import type { RequestHandling } from "./request-handling.ts";

export interface ApprovalQueueDeps {
  /** Opens the card for the request as it is at this moment. */
  ask(handling: RequestHandling, signal: AbortSignal): Promise<ComputerAccessApprovalAnswer>;
  isListed(request: ComputerAccessRequest): boolean;
  /** Called only for answers that still count; `shown` is the request as the card showed it. */
  onAnswer(handling: RequestHandling, shown: ComputerAccessRequest, answer: ComputerAccessApprovalAnswer): void;
  onChange(): void;
}

/** Shows one card at a time, in the order in which the requests came. */
export function createApprovalQueue({ ask, isListed, onAnswer, onChange }: ApprovalQueueDeps) {
  let waiting: RequestHandling[] = [];
  let open: { handling: RequestHandling; controller: AbortController } | null = null;
  return {
    add(handling: RequestHandling): void {
      handling.phase = "queued";
      waiting.push(handling);
      onChange();
      void serve();
    },

    /** Closes the request's card, if it is open. */
    close(handling: RequestHandling): void {
      if (open?.handling === handling) open.controller.abort();
    },

    clear(): void {
      open?.controller.abort();
      waiting = [];
    },

    countWaiting: () => waiting.filter(({ phase }) => phase === "queued").length,
    hasOpenCard: () => open !== null,
  };

  async function serve(): Promise<void> {
    while (!open && waiting.length > 0) {
      const handling = waiting.shift()!;
      if (handling.phase !== "queued" || !isListed(handling.request)) continue;
      handling.phase = "window";
      const controller = new AbortController();
      open = { handling, controller };
      onChange();
      const shown = handling.request;
      const answer = await ask(handling, controller.signal).catch(
        (): ComputerAccessApprovalAnswer => ({ action: "failed" }),
      );
      open = null;
      onChange();
      // In any other phase, the answer comes too late: the phone was faster, or the request is gone.
      if (handling.phase === "window") onAnswer(handling, shown, answer);
    }
  }
}
