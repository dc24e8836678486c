import type { WebSocket } from "ws";

const PING_EVERY_MS = 15_000;
/** One more than a computer misses that slept meanwhile: it hears the answer only after its timers. */
const MOST_UNANSWERED = 2;

/**
 * Ends a connection whose other side has vanished without a word. The system would notice only after a quarter of an
 * hour when something was still on its way.
 */
export function endWhenSilent(socket: WebSocket): void {
  let unanswered = 0;
  let waitingBytes = 0;
  const hear = () => {
    unanswered = 0;
  };
  const timer = setInterval(() => {
    // The ping waits behind what is sent slowly.
    if (socket.bufferedAmount < waitingBytes) hear();
    waitingBytes = socket.bufferedAmount;
    if (unanswered >= MOST_UNANSWERED) {
      socket.terminate();
      return;
    }
    unanswered += 1;
    if (socket.readyState === socket.OPEN) socket.ping();
  }, PING_EVERY_MS).unref();
  socket.on("message", hear).on("pong", hear);
  socket.once("close", () => clearInterval(timer));
}
