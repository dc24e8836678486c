import { describeError } from "@orvane/forgebay-core/describe-error";
import type { DesktopPortState } from "../../bridge/contract/port-state.ts";
import { LOG_TAG } from "../log-tag.ts";

export type PortStateListener = (state: DesktopPortState) => void;

/** Tells listeners of each state that differs from the last: machines report their ports often, and mostly the same. */
export function createPortStatePublisher(buildState: () => DesktopPortState) {
  const { subscribe, tell } = createPortStateListeners<DesktopPortState>();
  let last: { state: DesktopPortState; text: string } | null = null;
  return {
    /** As last told. Who saw a port amid its hand-over would never hear that it is back. */
    getState: (): DesktopPortState => last?.state ?? buildState(),
    publish(): void {
      const state = buildState();
      const text = JSON.stringify(state);
      if (text === last?.text) return;
      last = { state, text };
      tell(state);
    },
    subscribe,
  };
}

export function createPortStateListeners<State>() {
  const listeners = new Set<{ call(state: State): void }>();
  return {
    tell(state: State): void {
      for (const { call } of [...listeners]) {
        // States are published amid claims, which must go on.
        try {
          call(state);
        } catch (error) {
          console.error(LOG_TAG, "port state listener failed", { error: describeError(error) });
        }
      }
    },
    /** Gives the way to end it. */
    subscribe(call: (state: State) => void): () => void {
      const listener = { call };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
