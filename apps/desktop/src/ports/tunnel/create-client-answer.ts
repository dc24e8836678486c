import type { Socket } from "node:net";

/** How every answer to an HTTP request begins. */
const BEGINNING = "HTTP";
/** The pause between `findClient`'s bytes: a closed connection refuses the first, and only the next write fails. */
const REFUSAL_MS = 5;

/** Passes a machine's answer on to the local program that has connected, the "client". */
export function createClientAnswer(socket: Socket) {
  let hasBegun = false;
  /** How many of the answer's first bytes `findClient` has sent already. */
  let givenBytes = 0;
  return {
    hasBegun: () => hasBegun,
    write(bytes: Uint8Array): void {
      hasBegun = true;
      socket.write(bytes.subarray(givenBytes));
      givenBytes = Math.max(0, givenBytes - bytes.length);
    },
    /**
     * Makes the socket fail if an HTTP client has closed the connection before its answer came. To TCP, that looks like
     * a client that only ended its sending half. But a closed connection refuses more bytes, so this sends the answer's
     * first ones, which are always the same.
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
