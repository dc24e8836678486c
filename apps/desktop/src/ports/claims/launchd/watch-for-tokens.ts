import type { Server, Socket } from "node:net";

const TOKEN_LENGTH = 32;

export interface TokenWatch {
  /** Resolves when a connection has sent exactly this token. */
  expect(token: string): Promise<void>;
  /** Ends every connection that has come so far, and leaves the next ones alone. */
  stop(): void;
}

/** Accepts a server's connections during its setup, and looks for the tokens that they send. */
export function watchForTokens(server: Server): TokenWatch {
  const sockets = new Set<Socket>();
  const expected = new Map<string, () => void>();
  server.on("connection", hold);
  return {
    expect: (token) => new Promise((resolve) => expected.set(token, resolve)),
    stop() {
      server.off("connection", hold);
      for (const socket of sockets) socket.destroy();
    },
  };

  function hold(socket: Socket): void {
    sockets.add(socket);
    let text = "";
    socket
      .on("error", () => {})
      .on("close", () => sockets.delete(socket))
      .on("data", (data) => {
        text += data.toString("latin1");
        const arrive = expected.get(text);
        if (arrive) arrive();
        else if (text.length >= TOKEN_LENGTH) socket.destroy();
      });
  }
}
