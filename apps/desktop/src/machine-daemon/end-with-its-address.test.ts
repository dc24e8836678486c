/*
 * Feeds the address check with scripted answers over a real local connection, and looks at whether
 * that connection survives.
 */
import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { endWithItsAddress } from "./end-with-its-address.ts";

test.each([
  ["is lost for good", [true, false, false, false], true],
  ["comes back", [true, false, false, true, false, false, true], false],
  ["was never listed", [false, false, false, false], false],
])("ends a connection only when its address is gone for good: the address %s", async (_name, looks, isEnded) => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const server = createServer((socket) => socket.on("error", () => {})).listen(0, "127.0.0.1");
  await once(server, "listening");
  const connection = connect((server.address() as AddressInfo).port, "127.0.0.1");
  onTestFinished(() => {
    vi.useRealTimers();
    connection.destroy();
    server.close();
  });
  await once(connection, "connect");
  // The first answer is for the look at the start, each later one for a tick of 15 seconds. In the
  // first case, two misses are tolerated and the third ends the connection; in the second, each
  // return sets the count back to 0.
  const [first, ...later] = looks;
  const isOwnAddress = vi.fn(() => first!);
  endWithItsAddress(connection, isOwnAddress);
  for (const isThere of later) {
    expect(connection.destroyed).toBe(false);
    isOwnAddress.mockReturnValue(isThere);
    vi.advanceTimersByTime(15_000);
  }
  expect(connection.destroyed).toBe(isEnded);
});
