import type { Socket } from "node:net";
import { networkInterfaces } from "node:os";

const LOOK_EVERY_MS = 15_000;
/**
 * How often in a row the address may be missing. A computer gets it back after it wakes up, or when its cable is soon
 * plugged in again.
 */
const MOST_MISSES = 2;
/**
 * How long the list of addresses is reused. The system needs a moment for it, and hundreds of connections may want it
 * at once.
 */
const LIST_LASTS_MS = 1_000;

let ownAddresses: string[] = [];
let listedAt = Number.NEGATIVE_INFINITY;

/**
 * Ends a connection whose own address this computer has lost, for example after a change of the network: nothing can
 * reach it any more. The system would go on sending for a quarter of an hour.
 */
export function endWithItsAddress(connection: Socket, isOwnAddress = isListed): void {
  const address = connection.localAddress ?? "";
  // Skips addresses that work without ever being listed, such as 127.0.0.7.
  if (!isOwnAddress(address)) return;
  let misses = 0;
  const timer = setInterval(() => {
    if (isOwnAddress(address)) misses = 0;
    else if (misses === MOST_MISSES) connection.destroy();
    else misses += 1;
  }, LOOK_EVERY_MS).unref();
  connection.once("close", () => clearInterval(timer));
}

function isListed(address: string): boolean {
  if (performance.now() - listedAt > LIST_LASTS_MS || !ownAddresses.includes(address)) {
    ownAddresses = Object.values(networkInterfaces()).flatMap((entries = []) => entries.map((entry) => entry.address));
    listedAt = performance.now();
  }
  return ownAddresses.includes(address);
}
