import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { endWithItsAddress } from "./end-with-its-address.ts";

const HOME = ["127.0.0.1", "192.168.1.7"];
const AWAY = ["10.0.0.3"];

test.each([
  ["is lost for good", [HOME, AWAY, AWAY, AWAY], true],
  ["comes back", [HOME, AWAY, AWAY, HOME, AWAY, AWAY, HOME], false],
  ["was never listed", [AWAY, AWAY, AWAY, AWAY, AWAY], false],
])("a connection whose address %s", async (_name, looks, isEnded) => {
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
  const [first, ...later] = looks;
  const listAddresses = vi.fn(() => first!);
  endWithItsAddress(connection, listAddresses);
  for (const addresses of later) {
    expect(connection.destroyed).toBe(false);
    listAddresses.mockReturnValue(addresses);
    vi.advanceTimersByTime(15_000);
  }
  expect(connection.destroyed).toBe(isEnded);
});
