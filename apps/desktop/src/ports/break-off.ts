import type { Socket } from "node:net";

/** Resets a connection, so that the program at its other end doesn't mistake half an answer for a complete one. */
export function breakOff(socket: Socket): void {
  // A reset would discard the last bytes of a complete answer. Sockets without an address aren't TCP, and can't be
  // reset.
  if (socket.writableFinished || !socket.remoteAddress) socket.destroy();
  else socket.resetAndDestroy();
}
