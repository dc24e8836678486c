import type { WebSocket } from "ws";

const ASK_EVERY_MS = 2_000;
/** More than one: a computer that wakes up runs its timers before it gets the answer to its last ping. */
const MOST_UNANSWERED = 2;
/** While more bytes than this are on their way to the service, a ping may wait behind them for long. */
const MOST_UNREAD_BYTES = 64 * 1024;

/**
 * Ends a realtime connection that has died silently, as after a change of the network: the realtime client would wait a
 * minute before it reconnects. Sends pings only while calls wait for an answer, so an idle connection costs nothing.
 */
export function createConnectionCheck({ isClosed }: { isClosed(): boolean }) {
  let waitingCalls = 0;
  let timer: NodeJS.Timeout | undefined;
  let askSocket = () => {};

  return {
    /** Checks this socket from its first pong on. A service that answers no pings can't be checked. */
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
          // The pong repeats this number, and so tells how many bytes the service has read.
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
        // Calls still pending when their client closes never settle, so nothing else would stop the timer.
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
