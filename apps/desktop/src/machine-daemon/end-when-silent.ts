import type { Socket } from "node:net";
import type { WebSocket } from "ws";

const PING_EVERY_MS = 15_000;
/** How many pings may stay unanswered. After the computer's sleep, the timer may fire before the last pong is read. */
const MOST_UNANSWERED = 2;
/** A daemon buffers at least this much for a program that doesn't read. After that, it may stop reading pings, too. */
const MOST_UNREAD_BYTES = 64 * 1024;

/**
 * Ends a connection whose other side has vanished without closing it. With data still on its way, the system would
 * notice that only after a quarter of an hour.
 *
 * Pass `countSentBytes` if the daemon hands the data to a program. While that program doesn't read, the daemon may not
 * read pings either: unanswered ones don't count then, and only the system can tell whether the connection still works.
 */
export function endWhenSilent(socket: WebSocket, countSentBytes = () => 0): void {
  let unanswered = 0;
  let waitingBytes = 0;
  let readBytes = 0;
  let arrivedBytes = 0;
  const hear = () => {
    unanswered = 0;
  };
  const timer = setInterval(() => {
    // Moving data is a sign of life: pings wait behind data that is sent slowly, and pongs behind a slow large message.
    const { bytesRead = 0 } = (Reflect.get(socket, "_socket") as Socket | undefined) ?? {};
    const isMoving = socket.bufferedAmount < waitingBytes || bytesRead > arrivedBytes;
    waitingBytes = socket.bufferedAmount;
    arrivedBytes = bytesRead;
    if (isMoving || socket.isPaused || countSentBytes() - readBytes > MOST_UNREAD_BYTES) hear();
    if (unanswered >= MOST_UNANSWERED) {
      socket.terminate();
      return;
    }
    unanswered += 1;
    // The pong repeats this number, and so tells how much the daemon has read.
    if (socket.readyState === socket.OPEN) socket.ping(String(countSentBytes()));
  }, PING_EVERY_MS).unref();
  socket.on("message", hear).on("pong", (count) => {
    readBytes = Math.max(readBytes, Number(count) || 0);
    hear();
  });
  socket.once("close", () => clearInterval(timer));
}
