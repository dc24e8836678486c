import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { describeEnd } from "../read-tcp-sockets.ts";
import { createAdmission } from "./admission.ts";

const [OWNER, OTHER, STRANGER] = [4_242, 4_343, 65_534];
let unnamed = "";
/** How many reads of the kernel's table leave out the socket called `unnamed`. */
let vainLooks = 0;
/** The user ids that own `/proc/sys` and the network's settings in it. */
let owners = [0, 0];

vi.mock("node:fs", async (load) => {
  const real = await load<typeof import("node:fs")>();
  const findOwner = (path: string) => ({ uid: path === "/proc/sys" ? owners[0] : owners[1] });
  return {
    ...real,
    statSync: (path: string) => (path.startsWith("/proc/sys") ? findOwner(path) : real.statSync(path)),
  };
});

vi.mock("../read-tcp-sockets.ts", async (load) => {
  const real = await load<typeof import("../read-tcp-sockets.ts")>();
  const readTcpSockets = () => {
    const isMissed = vainLooks-- > 0;
    return [...real.readTcpSockets()].filter(({ local }) => !isMissed || local !== unnamed).values();
  };
  return { ...real, readTcpSockets };
});

test.runIf(process.platform === "linux" && process.getuid!() === 0).each([
  { whose: "the owner", user: OWNER, getsIn: true },
  { whose: "the owner by IPv6", user: OWNER, address: "::1", getsIn: true },
  { whose: "the owner by a mapped IPv4 address", user: OWNER, address: "::ffff:127.0.0.1", getsIn: true },
  { whose: "root", user: 0, getsIn: true },
  { whose: "a user outside of the container", user: OTHER, isUnnamed: true, getsIn: true },
  { whose: "root outside of an id-mapped container", user: STRANGER, owners: [STRANGER, 0], getsIn: true },
  { whose: "a user outside, on the same network", user: STRANGER, owners: [STRANGER, STRANGER], getsIn: false },
  { whose: "the user nobody without a container", user: STRANGER, getsIn: false },
  { whose: "another user where root is the owner", owner: 0, user: OTHER, getsIn: true },
  { whose: "another user", user: OTHER, getsIn: false },
  { whose: "another user whom the first reads miss", user: OTHER, vainLooks: 9, getsFiles: true, getsIn: false },
  { whose: "another user who has disconnected", user: OTHER, hasLeft: true, getsIn: false },
  { whose: "another user who disconnected long ago", user: OTHER, hasLeft: true, isUnnamed: true, getsIn: false },
])("with the right address, $whose gets in: $getsIn", async ({ address = "127.0.0.1", getsIn, owner, ...who }) => {
  const { receive, mayConnect } = createAdmission("secret");
  owners = who.owners ?? [0, 0];
  const server = createServer().listen(0, address);
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server, "listening");

  process.seteuid!(who.user);
  onTestFinished(() => process.seteuid!(0));
  const client = connect((server.address() as AddressInfo).port, address);
  onTestFinished(() => void client.destroy());
  await once(client, "connect");
  process.seteuid!(0);
  unnamed = describeEnd(client.localAddress!, client.localPort!);
  vainLooks = who.isUnnamed ? Infinity : (who.vainLooks ?? 0);
  client.write(`GET /secret/ HTTP/1.1\r\nhost: localhost\r\norigin: http://localhost\r\n\r\n`);
  if (who.hasLeft) client.destroy();

  const spy = vi.spyOn(process, "getuid").mockReturnValue(owner ?? OWNER);
  onTestFinished(() => spy.mockRestore());
  const [request] = await once(server, "request");
  const refusal = expect.stringContaining("This client belongs to ");
  expect(receive(request)).toEqual((who.getsFiles ?? getsIn) ? { file: "" } : { file: null, refusal });
  expect(mayConnect(request)).toBe(getsIn);
});
