import { TIMED_OUT, within } from "@orvane/forgebay-core/time-limit";
import { type PresentationObservation, parsePresentationObservation } from "./renderer-presentation.ts";

type Inspection = PresentationObservation | "timeout" | "uninspectable";

export interface PresentationWatch {
  /** Call when a document has finished loading: looks into the page until something shows, or gives it up. */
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
  /** Both counted from the finished document: the first look, and the one that decides. */
  delayMs: { first: number; final: number };
  onPending(bootstrapState: "legacy" | "started"): void;
  onPresented(): void;
  onUnavailable(reason: string): void;
  probe(): Promise<unknown>;
}): PresentationWatch {
  let timer: NodeJS.Timeout | undefined;
  // A page answers between two tasks, and on a slow computer the first can take long.
  const patienceMs = delayMs.final - delayMs.first;
  // An answer that belongs to an earlier document finds another number here.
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
