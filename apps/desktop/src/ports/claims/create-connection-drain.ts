import type { Socket } from "node:net";
import { breakOff } from "../break-off.ts";
import { type PortTimers, systemPortTimers } from "./port-timers.ts";

/** Ends the connections of closed ports. */
export interface ConnectionDrain {
  /** Ends these connections after `drainMs`, so that a page can finish loading; never with `Infinity`. */
  endAfter(sockets: ReadonlySet<Socket>, drainMs: number): void;
  /** Ends all remaining connections after at most `drainMs`. */
  endAllAfter(drainMs: number): void;
}

export function createConnectionDrain(timers: PortTimers): ConnectionDrain {
  const draining = new Set<Socket>();
  return {
    endAfter(sockets, drainMs) {
      for (const socket of sockets) {
        draining.add(socket);
        socket.once("close", () => draining.delete(socket));
      }
      end(sockets, drainMs);
    },
    endAllAfter: (drainMs) => end([...draining], drainMs),
  };

  function end(sockets: Iterable<Socket>, drainMs: number): void {
    // `setTimeout` would treat `Infinity` as no delay.
    if (drainMs === Number.POSITIVE_INFINITY) return;
    if (drainMs > 0) timers.after(drainMs, () => end(sockets, 0));
    else for (const socket of sockets) endNow(socket);
  }
}

/** For ports that never need `endAllAfter`: their connections always get the full drain time. */
export const systemDrain = createConnectionDrain(systemPortTimers);

function endNow(socket: Socket): void {
  if (socket.bytesWritten > 0) breakOff(socket);
  else socket.destroy();
}
