import type { Socket } from "node:net";
import { createInterface } from "node:readline";

export interface JsonLines {
  send(message: unknown): void;
}

/** Messages as lines of JSON. A broken connection ends like a closed one. */
export function createJsonLines(socket: Socket, onMessage: (message: unknown) => void): JsonLines {
  socket.on("error", () => socket.destroy());
  createInterface(socket)
    .on("error", () => {})
    .on("line", (line) => onMessage(JSON.parse(line)));
  return {
    send(message) {
      if (socket.writable) socket.write(`${JSON.stringify(message)}\n`);
    },
  };
}
