/*
 * Drives a whole port manager through `startManager`: tests select a machine, let the service
 * report its ports, and compare the open local ports and the shown states. Grace and drain times
 * run on `run.clock`, so they pass only when a test advances it, and limits are checked one
 * millisecond before and at the end. Claims finish later than the report that causes them, so
 * results are mostly awaited with `vi.waitFor`. The shared `run` is ended after each test.
 */
import { once } from "node:events";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPorts } from "../testing.ts";
import { buildContext, startManager } from "./testing.ts";

let run: ReturnType<typeof startManager>;
afterEach(() => {
  vi.useRealTimers();
  return run?.end();
});

/** Forwards these ports of a machine. */
async function start(...ports: (number | object)[]) {
  run = startManager();
  await run.manager.setSelectedRuntimeContext(buildContext("harbor"));
  run.service.report("harbor", ...ports);
  // Waits for as many open ports as were passed, so pass only ports that do get forwarded.
  await vi.waitFor(() => expect(run.listOpenPorts()).toHaveLength(ports.length));
}

function opens(...ports: number[]): Promise<void> {
  return vi.waitFor(() => expect(run.listOpenPorts()).toEqual(ports));
}

test("forwards the ports that a machine reports, except invalid and internal ones", async () => {
  await start(3000);
  const own = [22, { port: 5000, internal: true }];
  // The new list replaces the first, so 3000 is repeated to keep it. The numbers out of range, the
  // fraction and "x" are dropped, while the string "4000" is read as a port.
  run.service.report(
    "harbor",
    0,
    -1,
    80.5,
    65_536,
    { port: "x" },
    { port: "4000", appProtocol: " HTTP " },
    3000,
    ...own,
  );
  await opens(3000, 4000);
  expect(run.show()).toEqual({ 22: "internal", 3000: "forwarded 3000", 4000: "forwarded 4000", 5000: "internal" });
  expect(run.manager.getState().forwards[1]).toMatchObject({ localUrl: "http://localhost:4000/" });
});

test("of many ports, the first are shown while the others are still being placed", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const others = Promise.withResolvers<void>();
  let claims = 0;
  const waitForLocalPreviewReady = async () => {
    // Each wait takes 200 ms of the faked `performance` clock, just enough for the manager to
    // publish between two ports. The second claim then hangs on `others`, so 3000 can only be seen
    // if it is shown before the list is complete.
    vi.advanceTimersByTime(200);
    claims += 1;
    if (claims > 1) await others.promise;
  };
  run = startManager({ waitForLocalPreviewReady });
  await run.manager.setSelectedRuntimeContext(buildContext("harbor"));
  run.service.report("harbor", 3000, 4000);
  await vi.waitFor(() => expect(run.show()[3000]).toBe("forwarded 3000"));
  expect(run.listOpenPorts()).toEqual([3000]);
  others.resolve();
  await vi.waitFor(() => expect(run.show()[4000]).toBe("forwarded 4000"));
});

test("a server that restarts within a second keeps its port, one that stays away gives it back", async () => {
  await start(3000, 4000);
  run.service.report("harbor");
  // At 999 ms port 3000 is back in time. One millisecond later the second is over for 4000 alone,
  // and a further second shows that 3000's removal was really cancelled.
  run.clock.advance(999);
  run.service.report("harbor", 3000);
  run.clock.advance(1);
  await opens(3000);
  run.clock.advance(1000);
  expect(run.show()).toEqual({ 3000: "forwarded 3000" });
  await vi.waitFor(() => expect(run.listLeases()).toEqual(["3000.lock"]));
});

test("after a lost connection, the ports stay for five seconds and come back with a new list", async () => {
  await start(3000);
  const { clock, manager, service } = run;
  service.setConnected(false);
  expect(manager.getState()).toMatchObject({ status: "stale", forwards: [{ remotePort: 3000 }] });
  // Reconnecting at 4999 ms cancels the expiry, so the next 5000 ms remove nothing.
  clock.advance(4999);
  service.setConnected(true);
  clock.advance(5000);
  expect(manager.getState()).toMatchObject({ status: "connected", forwards: [{ remotePort: 3000 }] });

  service.setConnected(false);
  clock.advance(5000);
  await opens();
  expect(manager.getState()).toMatchObject({ status: "waiting", entries: [] });
  service.setConnected(true);
  clock.advance(1000);
  await opens(3000);
  expect(manager.getState().status).toBe("connected");
});

test.each([
  ["the service is away", () => run.service.setConnected(false)],
  ["its port is no longer listed", () => run.service.report("harbor")],
])("a connection goes on while %s, until the person chooses another machine", async (_name, unlist) => {
  const ports = createTestPorts();
  onTestFinished(ports.close);
  await start(3000);
  run.openProxySocket.mockImplementationOnce(ports.openProxySocket);
  const client = await run.connect(3000);
  unlist();
  // Five seconds are enough for both cases: the one-second grace of an unlisted port and the five
  // seconds of a lost connection. The local port closes, but its connection has no drain limit
  // until another machine is selected.
  run.clock.advance(5000);
  await opens();
  client.write("still here");
  await vi.waitFor(() => expect(String(client.read() ?? "")).toContain("still here"));

  await run.manager.setSelectedRuntimeContext(buildContext("ledger"));
  run.clock.advance(1999);
  expect(client.closed).toBe(false);
  run.clock.advance(1);
  // `once` rejects when the socket emits an error, which tells this reset from an orderly close.
  await expect(once(client.resume(), "close")).rejects.toThrow("ECONNRESET");
});

test("a list that can't be read any more is requested every second, and trusted for five seconds", async () => {
  await start(3000);
  const { clock, manager, service } = run;
  for (let second = 1; second <= 5; second++) {
    service.fail("no access");
    expect(manager.getState()).toMatchObject({ status: "stale", error: "no access" });
    clock.advance(1000);
    // The first subscription plus one for each second that has passed. The number of open ones
    // stays at 2, so retries don't pile up.
    await vi.waitFor(() => expect(service.subscribed).toHaveLength(second + 1));
    await vi.waitFor(() => expect(service.countSubscriptions()).toBe(2));
  }
  await opens();
  // Without entries there is nothing stale to show, so the same failure now gives "error".
  service.fail("no access");
  expect(manager.getState()).toMatchObject({ status: "error", error: "no access", entries: [] });
  service.report("harbor", 3000);
  await opens(3000);
});

test("of several quick selections only the last counts, and the first machine's connections end gently", async () => {
  await start(3000);
  const client = await run.connect(3000);
  run.service.report("ledger", 4000);
  const choices = ["tidewatch", "ledger", "ledger"].map((machine) => buildContext(machine));
  // The calls start without waiting for each other. The step for tidewatch is skipped because
  // ledger has been requested by then, and the second ledger context equals the requested one, so
  // it returns at once.
  await Promise.all(choices.map((context) => run.manager.setSelectedRuntimeContext(context)));
  expect(run.service.subscribed).toEqual(["i-harbor", "i-ledger"]);
  expect(run.service.countSubscriptions()).toBe(2);
  await opens(4000);
  run.clock.advance(1999);
  expect(client.closed).toBe(false);
  run.clock.advance(1);
  await once(client.resume(), "close");
  await run.connect(4000);
  expect(run.openProxySocket.mock.calls).toMatchObject([
    [{ alias: "harbor", executionInstanceId: "i-harbor" }],
    [{ alias: "ledger", executionInstanceId: "i-ledger" }],
  ]);
});

test("a changed policy moves only the ports that it affects", async () => {
  await start(3000, 4000, 5000);
  const client = await run.connect(3000);
  // Rule b sends 5000 to local port 4000, which the machine's own 4000 holds until rule a excludes
  // it. It must be freed before 5000 claims it.
  const rules = [
    { id: "a", action: "do_not_forward", remote: { startPort: 4000, endPort: 4000 } },
    { id: "b", action: "forward", remote: { startPort: 5000, endPort: 5000 }, localStartPort: 4000 },
  ];
  await run.manager.setSelectedRuntimeContext(buildContext("harbor", { rules }));
  const places = { 3000: "forwarded 3000", 4000: "excluded_by_rule", 5000: "forwarded 4000" };
  await vi.waitFor(() => expect(run.show()).toEqual(places));
  expect(run.service.subscribed).toEqual(["i-harbor"]);
  expect(client.closed).toBe(false);

  // The policy is checked before anything is queued or remembered, so the places stay as they
  // were.
  await expect(run.manager.setSelectedRuntimeContext(buildContext("harbor", { rules: [{}] }))).rejects.toThrow(
    "rules[0]",
  );
  expect(run.show()).toEqual(places);
  await run.manager.setSelectedRuntimeContext(buildContext("harbor", { enabled: false }));
  await vi.waitFor(() => expect(run.show()[3000]).toBe("forwarding_disabled"));
  expect(run.listOpenPorts()).toEqual([]);
});

test("leaves ports to stable local URLs, but none below 1024", async () => {
  await start(80, 3000);
  // 80 is below the limit and null becomes 0, so both are ignored; "3000" is read as a number. The
  // call waits for the reconcile, so the result can be checked directly.
  await run.manager.setSuppressedRemotePorts([80, "3000", null]);
  expect(run.show()).toEqual({ 80: "forwarded 80", 3000: "forwarding_disabled Using a stable local URL." });
  await run.manager.setSuppressedRemotePorts();
  expect(run.show()).toEqual({ 80: "forwarded 80", 3000: "forwarded 3000" });
});

test("claims nothing while localhost is kept on another machine", async () => {
  run = startManager({ discoverOnly: true });
  await run.manager.setSelectedRuntimeContext(buildContext("harbor"));
  run.service.report("harbor", 3000);
  await vi.waitFor(() => expect(run.show()).toEqual({ 3000: "localhost_kept_elsewhere" }));
  expect(run.listOpenPorts()).toEqual([]);
});

test("quitting releases everything, even ports that are being claimed and connections that are draining", async () => {
  await start(3000);
  const client = await run.connect(3000);
  await run.manager.setSelectedRuntimeContext(buildContext("ledger"));
  run.service.report("ledger", 4000, 5000);
  // Harbor's connection still has its two-second drain, and ledger's ports are queued or being
  // claimed. The clock isn't advanced after this, so everything must end without waiting for a
  // timer.
  run.manager.prepareForQuit();
  await once(client.resume(), "close");
  expect([run.listOpenPorts(), run.listLeases(), run.service.countSubscriptions()]).toEqual([[], [], 0]);
  // After quitting, a selection is ignored without an error.
  await run.manager.setSelectedRuntimeContext(buildContext("harbor"));
  expect(run.manager.getState()).toMatchObject({ executionInstanceId: null, entries: [] });
});
