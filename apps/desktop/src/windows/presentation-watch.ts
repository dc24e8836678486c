import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import { type PresentationObservation, parsePresentationObservation } from "./renderer-presentation.ts";

type Inspection = PresentationObservation | "timeout" | "uninspectable";

export interface PresentationWatch {
  /** Call when a document has finished loading: checks whether the page shows something, at most twice. */
  start(): void;
  stop(): void;
}

export function createPresentationWatch({
  delayMs,
  onPending,
  onPresented,
  onUnavailable,
  probe,
}: {
  /** How long after the document has loaded to look into the page for the first time, and for the last. */
  delayMs: { first: number; final: number };
  onPending(bootstrapState: "legacy" | "started"): void;
  onPresented(): void;
  onUnavailable(reason: string): void;
  probe(): Promise<unknown>;
}): PresentationWatch {
  let timer: NodeJS.Timeout | undefined;
  // Both the wait before the last look and the time limit for each answer: a busy page starts slowly and answers late.
  const patienceMs = delayMs.final - delayMs.first;
  // Increased for each new look, so that late answers about an earlier document are ignored.
  let generation = 0;

  return { start: () => schedule("initial", delayMs.first), stop };

  function stop(): void {
    clearTimeout(timer);
    generation += 1;
  }

  function schedule(stage: "final" | "initial", waitMs: number): void {
    stop();
    timer = setTimeout(() => void look(stage), waitMs).unref();
  }

  async function look(stage: "final" | "initial"): Promise<void> {
    const asked = generation;
    const inspection = await inspect();
    if (asked !== generation) return;

    if (inspection === "timeout") return onUnavailable("renderer presentation probe timed out");
    if (inspection === "uninspectable") return onUnavailable("renderer presentation could not be inspected");

    const { bootstrapContractSupported, bootstrapStarted, presentationReady } = inspection;
    if (presentationReady) return onPresented();
    if (stage === "final") return onUnavailable("renderer presentation root remained empty through startup grace");
    if (bootstrapContractSupported && !bootstrapStarted) {
      return onUnavailable("renderer static bootstrap did not start");
    }
    onPending(bootstrapContractSupported ? "started" : "legacy");
    schedule("final", patienceMs);
  }

  async function inspect(): Promise<Inspection> {
    try {
      const observed = await within(probe(), patienceMs);
      return observed === TIMED_OUT ? "timeout" : (parsePresentationObservation(observed) ?? "uninspectable");
    } catch {
      return "uninspectable";
    }
  }
}
