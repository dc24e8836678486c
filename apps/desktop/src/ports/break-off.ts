import type { Socket } from "node:net";

/** Ends a connection so that its client doesn't take half an answer for a whole one, as after an ordinary end. */
export function breakOff(socket: Socket): void {
  // A reset would take back the last bytes of what is whole. And only TCP can be reset: the rest has no address.
  if (socket.writableFinished || !socket.remoteAddress) socket.destroy();
  else socket.resetAndDestroy();
}
