import type { Socket } from "node:net";

/** How every answer to an HTTP request begins. */
const BEGINNING = "HTTP";
/** The system hears of a refused byte at once, and tells only whoever writes the next one. */
const REFUSAL_MS = 5;

/** What a client reads of a machine's answer. */
export function createClientAnswer(socket: Socket) {
  let hasBegun = false;
  /** What the client has had before it came. */
  let givenBytes = 0;
  return {
    hasBegun: () => hasBegun,
    write(bytes: Uint8Array): void {
      hasBegun = true;
      socket.write(bytes.subarray(givenBytes));
      givenBytes = Math.max(0, givenBytes - bytes.length);
    },
    /**
     * Has the socket fail when an HTTP client has left that waits for its answer. TCP says the same of one that only ended
     * its sending half, but who has left refuses more bytes: so the client gets the first ones, which are always the same.
     */
    findClient(): void {
      giveByte();
      setTimeout(giveByte, REFUSAL_MS).unref();
    },
  };

  function giveByte(): void {
    if (hasBegun || !socket.writable) return;
    socket.write(BEGINNING.charAt(givenBytes));
    givenBytes += 1;
  }
}
