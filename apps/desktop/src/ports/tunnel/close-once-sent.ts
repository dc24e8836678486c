import type { WebSocket } from "ws";

/** A peer that takes nothing for so long won't take the rest. */
const STALL_LIMIT_MS = 120_000;

/** Closes a socket when all that waits has been sent, the last frame too: from `close` on, `ws` gives it only 30 s. */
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
