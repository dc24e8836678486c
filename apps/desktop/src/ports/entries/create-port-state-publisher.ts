import { describeError } from "@orvane/forgebay-core/describe-error";
import type { DesktopPortState } from "../../bridge/contract/port-state.ts";
import { LOG_TAG } from "../log-tag.ts";

export type PortStateListener = (state: DesktopPortState) => void;

/** Notifies listeners only when the state has changed: machines often report the same ports again. */
export function createPortStatePublisher(buildState: () => DesktopPortState) {
  const { subscribe, tell } = createPortStateListeners<DesktopPortState>();
  let last: { state: DesktopPortState; text: string } | null = null;
  return {
    /**
     * Returns the last published state. A state built during a hand-over could lack a port, and no correction would
     * follow: the state after the hand-over equals the last published one, so it isn't published again.
     */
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
        // A failing listener must not interrupt the claim during which the state is published.
        try {
          call(state);
        } catch (error) {
          console.error(LOG_TAG, "port state listener failed", { error: describeError(error) });
        }
      }
    },
    /** Returns a function that unsubscribes. */
    subscribe(call: (state: State) => void): () => void {
      const listener = { call };
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
