import { once } from "node:events";
import { createServer } from "node:http";
import { type AddressInfo, connect } from "node:net";
import { expect, onTestFinished, test, vi } from "vitest";
import { describeEnd } from "../read-tcp-sockets.ts";
import { createAdmission } from "./admission.ts";

const [OWNER, OTHER, STRANGER] = [4_242, 4_343, 65_534];
let unnamed = "";
/** How many looks at the kernel's list miss that one. */
let vainLooks = 0;
/** Whose the system's settings are, and those of the network. */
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
  { whose: "the owner's", user: OWNER, getsIn: true },
  { whose: "the owner's, by IPv6", user: OWNER, address: "::1", getsIn: true },
  { whose: "the owner's, by a mapped address", user: OWNER, address: "::ffff:127.0.0.1", getsIn: true },
  { whose: "root's", user: 0, getsIn: true },
  { whose: "one outside of the container", user: OTHER, isUnnamed: true, getsIn: true },
  { whose: "root's outside of a container with its own ids", user: STRANGER, owners: [STRANGER, 0], getsIn: true },
  { whose: "a stranger's who shares its network", user: STRANGER, owners: [STRANGER, STRANGER], getsIn: false },
  { whose: "nobody's, outside of containers", user: STRANGER, getsIn: false },
  { whose: "any, where root is the owner", owner: 0, user: OTHER, getsIn: true },
  { whose: "another user's", user: OTHER, getsIn: false },
  { whose: "another user's that looks miss", user: OTHER, vainLooks: 9, getsFiles: true, getsIn: false },
  { whose: "another user's that has left", user: OTHER, hasLeft: true, getsIn: false },
  { whose: "another user's that left long ago", user: OTHER, hasLeft: true, isUnnamed: true, getsIn: false },
])("who has the address and gets in, or not: $whose", async ({ address = "127.0.0.1", getsIn, owner, ...who }) => {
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
