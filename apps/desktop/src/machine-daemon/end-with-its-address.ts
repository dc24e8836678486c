import type { Socket } from "node:net";
import { networkInterfaces } from "node:os";

const LOOK_EVERY_MS = 15_000;
/** A computer that wakes up gets its address back, and so does one whose cable is soon in again. */
const MOST_MISSES = 2;

/**
 * Ends a connection whose own address this computer has lost, as after a change of the network: nothing can reach it any
 * more. The system would go on sending for a quarter of an hour.
 */
export function endWithItsAddress(connection: Socket, listAddresses = listOwnAddresses): void {
  const address = connection.localAddress ?? "";
  // Some that work are never listed, such as 127.0.0.7.
  if (!listAddresses().includes(address)) return;
  let misses = 0;
  const timer = setInterval(() => {
    if (listAddresses().includes(address)) misses = 0;
    else if (misses === MOST_MISSES) connection.destroy();
    else misses += 1;
  }, LOOK_EVERY_MS).unref();
  connection.once("close", () => clearInterval(timer));
}

function listOwnAddresses(): string[] {
  return Object.values(networkInterfaces()).flatMap((addresses = []) => addresses.map(({ address }) => address));
}
