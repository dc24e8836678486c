import type { Socket } from "node:net";
import type { PortTimers } from "./port-timers.ts";

export interface ConnectionDrain {
  /** Ends the connections when the time has passed. */
  endAfter(sockets: ReadonlySet<Socket>, drainMs: number): void;
  endNow(): void;
}

/** Lets the connections of a closed listener live a little longer, so that a page can finish what it loads. */
export function createConnectionDrain(timers: PortTimers): ConnectionDrain {
  const endings = new Set<() => void>();
  return {
    endAfter(sockets, drainMs) {
      const end = () => {
        timer.cancel();
        endings.delete(end);
        for (const socket of sockets) socket.destroy();
      };
      const timer = timers.after(drainMs, end);
      endings.add(end);
    },
    endNow() {
      for (const end of [...endings]) end();
    },
  };
}
