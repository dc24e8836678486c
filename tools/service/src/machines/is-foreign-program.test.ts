/*
 * Opens a server under a chosen user id, connects to it and checks the verdict of
 * `isForeignProgram` on that connection.
 */
import { once } from "node:events";
import { type AddressInfo, connect, createServer } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { isForeignProgram } from "./is-foreign-program.ts";

test.runIf(process.platform === "linux" && process.getuid!() === 0).each([
  ["another user's program at the machine's address is foreign", 4_242, "127.9.9.9", true],
  ["another user's program at all addresses is foreign", 4_242, "::", true],
  ["a program of the machines' user isn't foreign", 65_534, "127.9.9.9", false],
  ["the system's database isn't foreign", 101, "0.0.0.0", false],
])("on a machine's port, %s", async (_whose, user, address, isForeign) => {
  // The server's socket belongs to the effective user who creates it, so the switch comes before
  // `listen`. The real user id stays 0, which allows the switch back and makes `isForeignProgram`
  // compare with `NOBODY`.
  process.seteuid!(user);
  onTestFinished(() => process.seteuid!(0));
  const server = createServer().listen(0, address);
  onTestFinished(() => void server.close());
  await once(server, "listening");
  const client = connect((server.address() as AddressInfo).port, "127.9.9.9");
  onTestFinished(() => void client.destroy());
  await once(client, "connect");
  expect(isForeignProgram(client)).toBe(isForeign);
});
