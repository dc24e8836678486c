import type { Socket } from "node:net";
import type { WebSocket } from "ws";

const PING_EVERY_MS = 15_000;
/** One more than a computer misses that slept meanwhile: it hears the answer only after its timers. */
const MOST_UNANSWERED = 2;
/** What a daemon can surely take for a program that doesn't read. */
const MOST_UNREAD_BYTES = 64 * 1024;

/**
 * Ends a connection whose other side has vanished without a word. The system would notice only after a quarter of an
 * hour when something was still on its way. `countSentBytes` is for what goes on to a program: while that doesn't read, its
 * daemon may read no pings either, and only the system can tell.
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
    // The ping waits behind what is sent slowly, and its answer behind a large message that comes slowly.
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
    // The answer repeats it, and so tells what was read before.
    if (socket.readyState === socket.OPEN) socket.ping(String(countSentBytes()));
  }, PING_EVERY_MS).unref();
  socket.on("message", hear).on("pong", (count) => {
    readBytes = Math.max(readBytes, Number(count) || 0);
    hear();
  });
  socket.once("close", () => clearInterval(timer));
}
