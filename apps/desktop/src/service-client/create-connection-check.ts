import type { WebSocket } from "ws";

const ASK_EVERY_MS = 2_000;
/** A computer that wakes up hears the answer to the last one only after its timers. */
const MOST_UNANSWERED = 2;
/** More than that may be sent so slowly that the ping waits behind it. */
const MOST_UNREAD_BYTES = 64 * 1024;

/**
 * Ends a realtime connection that is dead without a word, as after a change of the network: its client would wait a minute
 * before it makes another one. Only calls that wait for an answer have it look, so an idle connection costs nothing.
 */
export function createConnectionCheck({ isClosed }: { isClosed(): boolean }) {
  let waitingCalls = 0;
  let timer: NodeJS.Timeout | undefined;
  let askSocket = () => {};

  return {
    /** From its first answer on, this is the socket that is asked. A side that answers no pings can't be judged. */
    follow(socket: WebSocket): void {
      socket.once("upgrade", ({ socket: connection }) => {
        let unanswered = 0;
        let heardBytes = 0;
        let readBytes = 0;
        const ask = () => {
          const { bytesRead, bytesWritten } = connection;
          if (bytesRead > heardBytes || bytesWritten - readBytes > MOST_UNREAD_BYTES) unanswered = 0;
          heardBytes = bytesRead;
          if (unanswered === MOST_UNANSWERED) socket.terminate();
          // The answer repeats it, and so tells what was read before.
          else socket.ping(String(bytesWritten));
          unanswered += 1;
        };
        socket.once("open", () => socket.ping());
        socket.on("pong", (bytes) => {
          readBytes = Number(bytes);
          askSocket = ask;
        });
      });
    },

    async during<Answer>(call: Promise<Answer>): Promise<Answer> {
      waitingCalls += 1;
      timer ??= setInterval(() => {
        // Calls that wait when their client is closed are never settled.
        if (isClosed()) clearInterval(timer);
        else askSocket();
      }, ASK_EVERY_MS).unref();
      try {
        return await call;
      } finally {
        waitingCalls -= 1;
        if (waitingCalls === 0) {
          clearInterval(timer);
          timer = undefined;
        }
      }
    },
  };
}
