import { existsSync } from "node:fs";
import type { Socket } from "node:net";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { createTestPorts } from "../testing.ts";
import { openLeasedListener } from "./open-leased-listener.ts";
import { createPortLeaseRecord } from "./port-lease-record.ts";

const ports = createTestPorts();
const createRecord = (ownerKey = "desktop:selected") =>
  createPortLeaseRecord({
    alias: "harbor",
    computeProvider: "e2b",
    holder: "desktop",
    holderInstanceId: "desktop-1",
    instanceId: "inst-harbor",
    localPort: 3000,
    ownerKey,
    remotePort: 3000,
  });
afterEach(() => {
  vi.useRealTimers();
  ports.close();
});

test("a listener keeps its lease fresh, also when a connection can't be accepted", async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  let refreshes = 0;
  const result = await openLeasedListener({
    ...ports,
    port: 3000,
    createRecord: () => createRecord(`refresh ${refreshes++}`),
    onConnection: () => {},
    async listenOnLocalhostPort(request) {
      const claim = await ports.listenOnLocalhostPort(request);
      setImmediate(() => claim.server.emit("error", new Error("too many open files")));
      return claim;
    },
  });
  expect(ports.readLeaseOwners()).toEqual({ 3000: "refresh 0" });
  vi.advanceTimersByTime(2_000);
  await vi.waitFor(() => expect(ports.readLeaseOwners()).toEqual({ 3000: "refresh 1" }));
  if (result.kind === "listening") await result.listener.close(0);
  expect([ports.readLeaseOwners(), ports.isListening(3000)]).toEqual([{}, false]);
});

test.each([
  ["resets a connection that has carried half an answer", (socket: Socket) => socket.write("half"), "ECONNRESET"],
  ["lets a whole answer arrive that is still on its way", (socket: Socket) => socket.end("whole"), "whole"],
  ["just ends a connection without an answer", () => {}, ""],
])("closing a port %s", async (_name, answer, outcome) => {
  const accepted = Promise.withResolvers<Socket>();
  const listening = await openLeasedListener({ ...ports, createRecord, onConnection: accepted.resolve, port: 3000 });
  const { readToEnd, socket: client } = await ports.visit(3000);
  let failure: string | null = null;
  client.pause().on("error", ({ code }: NodeJS.ErrnoException) => {
    failure = code!;
  });
  const socket = await accepted.promise;
  answer(socket);
  await vi.waitFor(() => expect(socket.writableFinished).toBe(socket.writableEnded));
  if (listening.kind === "listening") await listening.listener.close(0);
  client.resume();
  const heard = await readToEnd();
  expect(failure ?? heard).toBe(outcome);
});

test("a taken port is neither leased nor claimed", async () => {
  const listenOnLocalhostPort = vi.fn();
  const checkLocalhostPort = () => Promise.reject(new Error("in use"));
  const changes = { checkLocalhostPort, listenOnLocalhostPort, onConnection: () => {} };
  await expect(openLeasedListener({ ...ports, ...changes, createRecord, port: 3000 })).rejects.toThrow("in use");
  expect(listenOnLocalhostPort).not.toHaveBeenCalled();
  expect(existsSync(join(ports.resolveRuntimeDir(), "port-leases"))).toBe(false);
});

test("an unusable folder for leases is logged once for all ports", async () => {
  const log = vi.spyOn(console, "error").mockReturnValue();
  const resolveRuntimeDir = () => import.meta.filename;
  for (const port of [3000, 3001]) {
    const opening = openLeasedListener({ ...ports, createRecord, onConnection: () => {}, port, resolveRuntimeDir });
    await expect(opening).rejects.toThrow("another user");
  }
  expect(log).toHaveBeenCalledOnce();
});
