/*
 * Compares the machines' threads in each state it is given with what earlier calls saw, and has
 * the desktop shell show or hide notifications. Two sets of thread ids carry that memory between
 * calls.
 */
import { client } from "./client.ts";
import { AGENT_NAMES } from "./format.ts";
import type { PageState } from "./state.ts";

/** Notifies the person of each thread whose agent has stopped while they looked at something else. */
export function createThreadNotifications(): { follow(state: Pick<PageState, "overview" | "route">): void } {
  const { desktopShell } = client;
  const working = new Set<string>();
  const shown = new Set<string>();

  return {
    follow({ overview, route }) {
      if (!overview?.viewer || !desktopShell) return;
      for (const { alias, threads } of overview.machines) {
        for (const { id, title, agent, status } of threads) {
          const isSeen = id === route.thread && document.hasFocus();
          if (isSeen && shown.delete(id)) void desktopShell.hideThreadReadyNotification(id);
          // Only a thread that an earlier call saw working can be announced, so those already done
          // at the first call stay silent. `delete` runs before the `isSeen` test, so a stop the
          // person watched is forgotten too.
          if (status === "working") working.add(id);
          else if (working.delete(id) && !isSeen) {
            shown.add(id);
            const news = status === "waiting" ? "needs your answer" : "is done";
            const body = `${AGENT_NAMES[agent]} ${news} on ${alias}.`;
            void desktopShell.showThreadReadyNotification({ alias, clientThreadId: id, title, body });
          }
        }
      }
    },
  };
}
