/*
 * Runs a leased listener against test ports and checks that its lease is rewritten on the timer
 * even after the server has emitted an error, and that closing gives up both the lease and the
 * port.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createTestPorts } from "../testing.ts";
import { openLeasedListener } from "./open-leased-listener.ts";
import { createPortLeaseRecord } from "./port-lease-record.ts";

const ports = createTestPorts();
afterEach(() => {
  vi.useRealTimers();
  ports.close();
});

test("a listener keeps its lease fresh, also when a client can't be accepted", async () => {
  // Only intervals are faked, so `setImmediate` below still fires by itself.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  let refreshes = 0;
  const result = await openLeasedListener({
    ...ports,
    port: 3000,
    // Called once for the claim and once per refresh, so the counter in `ownerKey` shows which
    // write the lease holds.
    createRecord: () =>
      createPortLeaseRecord({
        alias: "harbor",
        computeProvider: "e2b",
        holder: "desktop",
        holderInstanceId: "desktop-1",
        instanceId: "inst-harbor",
        localPort: 3000,
        ownerKey: `refresh ${refreshes++}`,
        remotePort: 3000,
      }),
    onConnection: () => {},
    async listenOnLocalhostPort(request) {
      const claim = await ports.listenOnLocalhostPort(request);
      // Waits until `openLeasedListener` has put its error handler on the server, since an "error"
      // event without a handler throws.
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
