import type { WebSocket } from "ws";

/** A peer that accepts nothing for this long is given up. */
const STALL_LIMIT_MS = 120_000;

/**
 * Closes a socket once everything is sent, including `lastFrame`. After `close`, `ws` would allow only 30 s for that.
 */
export function closeOnceSent(socket: WebSocket, lastFrame: string | null): void {
  if (socket.readyState !== socket.OPEN) return;
  // A paused socket never learns that the peer has closed.
  socket.resume();
  let leftBytes = Number.POSITIVE_INFINITY;
  const watch = setInterval(() => {
    if (socket.bufferedAmount >= leftBytes) socket.terminate();
    leftBytes = socket.bufferedAmount;
  }, STALL_LIMIT_MS).unref();
  socket.once("close", () => clearInterval(watch));
  if (lastFrame === null) socket.close();
  else socket.send(lastFrame, () => socket.close());
}
