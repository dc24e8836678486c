import { once } from "node:events";
import { createServer as createHttpServer } from "node:http";
import { createServer as createTcpServer, Server } from "node:net";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { afterEach, describe, expect, test, vi } from "vitest";
import { answerOnIpv6Loopback, listenOnLoopbackPort, MAX_PORT, probeIpv6Loopback } from "./listen-on-loopback-port.ts";

const open: Server[] = [];
afterEach(() => {
  vi.restoreAllMocks();
  for (const server of open.splice(0)) server.close();
});

test("lets the system choose a port for a server that the caller creates", async () => {
  const createServer = () => createHttpServer((_request, response) => response.end("signed in"));
  const { localPort, server } = await listenOnLoopbackPort({ port: 0, strategy: "canonical_only", createServer });
  open.push(server);
  expect(server.address()).toMatchObject({ address: "127.0.0.1", port: localPort });
  expect(await (await fetch(`http://127.0.0.1:${localPort}`)).text()).toBe("signed in");
});

describe.each(["127.0.0.1", "::1", "0.0.0.0"])("a port that another server holds on %s", (host) => {
  test("is refused if exactly that port is needed, and skipped otherwise", async () => {
    const port = await hold(host);
    const refusal = `localhost:${port} is unavailable${host === "::1" ? " on ::1" : ""}.`;
    await expect(listenOnLoopbackPort({ port, strategy: "canonical_only" })).rejects.toMatchObject({
      message: refusal,
      code: "EADDRINUSE",
    });
    await expect(listenOnLoopbackPort({ port, shiftLimit: 0 })).rejects.toMatchObject({
      message: `No available loopback port was found starting at ${port}.`,
      code: "EADDRINUSE",
    });
    const { localPort, server } = await listenOnLoopbackPort({ port });
    open.push(server);
    expect(localPort).toBeGreaterThan(port);
  });
});

test("a caller that frees the port gets it, and one that only claims to is refused after some attempts", async () => {
  const port = await hold("127.0.0.1");
  const onRetryableConflict = vi.fn(async () => true);
  await expect(listenOnLoopbackPort({ port, strategy: "canonical_only", onRetryableConflict })).rejects.toMatchObject({
    message: `localhost:${port} is unavailable.`,
    code: "EADDRINUSE",
  });
  expect(onRetryableConflict).toHaveBeenCalledTimes(51);

  const holder = open.pop()!;
  onRetryableConflict.mockImplementation(async () => {
    holder.close();
    await once(holder, "close");
    return true;
  });
  const { localPort, server } = await listenOnLoopbackPort({ port, strategy: "canonical_only", onRetryableConflict });
  open.push(server);
  expect(localPort).toBe(port);
});

test("a server closes if its port is taken on ::1 at the last moment", async () => {
  const port = await hold("::1");
  const server = createTcpServer().listen(port, "127.0.0.1");
  await once(server, "listening");
  await expect(answerOnIpv6Loopback(server, port)).rejects.toMatchObject({
    message: `localhost:${port} is unavailable on ::1.`,
    code: "EADDRINUSE",
  });
  expect(server.listening).toBe(false);
});

test.each([
  ["EAFNOSUPPORT", "available"],
  ["EADDRNOTAVAIL", "available"],
  ["EACCES", "permission_denied"],
])("if listening on ::1 fails with %s, the port counts as %s", async (code, answer) => {
  refuseIpv6(code);
  expect(await probeIpv6Loopback(0)).toBe(answer);
});

test("a failure that says nothing about the port is passed on", async () => {
  refuseIpv6("EMFILE");
  await expect(listenOnLoopbackPort({ port: 0 })).rejects.toMatchObject({ code: "EMFILE" });
});

test("the search ends with the last port", async () => {
  const asked: unknown[] = [];
  vi.spyOn(Server.prototype, "listen").mockImplementation(function (this: Server, options) {
    asked.push(options);
    process.nextTick(() => this.emit("error", Object.assign(new Error("in use"), { code: "EADDRINUSE" })));
    return this;
  });
  await expect(listenOnLoopbackPort({ port: MAX_PORT })).rejects.toMatchObject({ code: "EADDRINUSE" });
  expect(asked).toHaveLength(1);
});

async function hold(host: string): Promise<number> {
  const { port, server } = await holdTestPort(host);
  open.push(server);
  return port;
}

function refuseIpv6(code: string): void {
  const { listen } = Server.prototype;
  vi.spyOn(Server.prototype, "listen").mockImplementation(function (this: Server, ...args: unknown[]) {
    if ((args[0] as { host: string }).host !== "::1") return Reflect.apply(listen, this, args);
    process.nextTick(() => this.emit("error", Object.assign(new Error(code), { code })));
    return this;
  });
}
