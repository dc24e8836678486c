/*
 * Runs the real preview manager on test ports and checks what a browser, the settings and
 * subscribers would see. `start` creates the manager, and its fake dependencies record the last
 * saved pins and suppressed ports. Tests then select a machine, report its ports and visit them,
 * and move a faked clock for time limits, drains and retries. Every test has to call `start`,
 * because the cleanup quits the manager.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { LocalPreviewPin } from "../../settings/desktop-settings.ts";
import { createTestPorts } from "../testing.ts";
import {
  createDesktopLocalPreviewManager,
  type DesktopLocalPreviewManager,
  type DesktopLocalPreviewManagerDeps,
} from "./create-desktop-local-preview-manager.ts";
import { deriveLocalPreviewHostnameLabel } from "./derive-local-preview-hostname-label.ts";

const port = 3000;

let ports: ReturnType<typeof createTestPorts>;
let manager: DesktopLocalPreviewManager;
/** The pins that were last saved, and the ports that were last suppressed. */
let saved: LocalPreviewPin[];
let suppressed: number[];
beforeEach(() => {
  // Fakes just these timers, so that sockets and other callbacks of the event loop still run in
  // real time.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  ports = createTestPorts();
});
afterEach(async () => {
  // Quits first, so that the manager closes its listeners while the test ports still exist. The
  // last test has quit already, so quitting twice must work.
  await manager.prepareForQuit();
  ports.close();
  vi.useRealTimers();
});

test("machines share a port, and each request reaches the one that it names", async () => {
  // Both pins have port 3000, yet a single lease is expected: the machines share one listener, and
  // the label in the Host header picks the machine. Whether a request may wake the machine comes
  // from that machine's own pin.
  await start([pin("harbor"), pin("lagoon", { wakeOnRequest: true })]);
  expect(ports.readLeaseOwners()).toEqual({ [port]: "desktop:local-preview" });
  for (const machine of ["harbor", "lagoon"]) {
    const browser = await ports.visit(port, request(`${label(machine)}.localhost:${port}`));
    expect(await browser.hear("\r\n\r\n")).toMatch(new RegExp(`^inst-${machine}:${port} GET / HTTP/1.1\r\n`));
  }
  expect(ports.opened).toMatchObject([
    { executionInstanceId: "inst-harbor", allowWake: false, wakeSource: null },
    { executionInstanceId: "inst-lagoon", allowWake: true, wakeSource: "desktop_local_preview" },
  ]);

  // Three different refusals: 503 for a pinned machine that can't be reached, 421 for a label
  // without a pin, and 400 for plain localhost, which has no route attached in this test.
  ports.unreachable.add("inst-harbor");
  for (const [host, answer] of [
    [`${label("harbor")}.localhost:${port}`, "503 Service Unavailable|Local preview unavailable."],
    [`${label("other")}.localhost:${port}`, "421 Misdirected Request|Unknown local preview URL."],
    [`localhost:${port}`, "400 Bad Request|Invalid local preview URL."],
  ] as const) {
    await expectAnswer(await ports.visit(port, request(host)), answer);
  }
});

test("a connection that names no machine in time, or exceeds the limit of connections, is refused", async () => {
  await start([pin("harbor")]);
  const idle = [];
  // These requests stop before the Host header, so all 128 connections stay undecided and use up
  // the limit. The next one is refused at once, before the clock moves.
  for (let count = 0; count < 128; count++) idle.push(await ports.visit(port, "GET /"));
  await expectAnswer(await ports.visit(port), "503 Service Unavailable|Local preview busy.");
  vi.advanceTimersByTime(5_000);
  await expectAnswer(idle[0]!, "408 Request Timeout|Local preview request timed out.");
});

test("plain localhost still reaches the port's ordinary forward", async () => {
  await start([pin("harbor")]);
  const route = { alias: "lagoon", computeProvider: "e2b", executionInstanceId: "inst-lagoon" } as const;
  // Port 4000 has no stable address, so there is no shared listener to attach to.
  expect(manager.attachSelectedOrdinaryRoute({ ...route, localPort: 4000, remotePort: 8080 })).toBeNull();
  const replaced = manager.attachSelectedOrdinaryRoute({ ...route, localPort: port, remotePort: 1 })!;
  const attachment = manager.attachSelectedOrdinaryRoute({ ...route, localPort: port, remotePort: 8080 })!;
  // The second attachment has already taken the place of this one. Releasing the older one late
  // must not detach the newer, which the requests to port 8080 below prove.
  await replaced.release(0);

  // Input that isn't an HTTP request names no host, so it goes to the plain route as well. The
  // test machine answers with its ID and port and then echoes what it received.
  for (const [text, machine] of [
    [request(`localhost:${port}`), "inst-lagoon:8080"],
    ["\x16\x03\x01", "inst-lagoon:8080"],
    [request(`${label("harbor")}.localhost:${port}`), `inst-harbor:${port}`],
  ] as const) {
    const client = await ports.visit(port, text);
    expect(await client.hear(text)).toBe(`${machine} ${text}`);
  }
  await expectAnswer(
    await ports.visit(port, request(`www.localhost:${port}`)),
    "400 Bad Request|Invalid local preview URL.",
  );
  const website = await ports.visit(port, request("rebound.example"));
  expect(await website.readToEnd()).toContain("HTTP/1.1 421 Misdirected Request");
  // A client that sends nothing must get through too, since in some protocols the server speaks
  // first. `vi.waitFor` moves the faked timers on while it polls.
  const silent = await ports.visit(port);
  await vi.waitFor(() => expect(ports.opened).toHaveLength(5));
  await silent.hear("inst-lagoon:8080 ");

  // Removes the last stable address on the port. The attached plain route alone keeps the listener
  // open, and releasing that route then frees the port and its lease.
  await manager.removeExecutionInstance("inst-harbor");
  expect(ports.isListening(port)).toBe(true);
  await attachment.release(0);
  expect(ports.isListening(port)).toBe(false);
  expect(ports.readLeaseOwners()).toEqual({});
});

test("connections to plain localhost end with their route, and those to a stable address go on", async () => {
  await start([pin("harbor")]);
  const route = { alias: "lagoon", computeProvider: "e2b", executionInstanceId: "inst-lagoon" } as const;
  const { release } = manager.attachSelectedOrdinaryRoute({ ...route, localPort: port, remotePort: 8080 })!;
  const plain = await ports.visit(port, request(`localhost:${port}`));
  const stable = await ports.visit(port, request(`${label("harbor")}.localhost:${port}`));
  for (const client of [plain, stable]) await client.hear("\r\n\r\n");
  // Resolves without waiting for the drain, as the faked clock stands still. The plain connection
  // is open after 1,999 ms and ends at 2,000 ms, while the one to the stable address still carries
  // data.
  await release(2_000);
  vi.advanceTimersByTime(1_999);
  expect(plain.socket.closed).toBe(false);
  vi.advanceTimersByTime(1);
  await plain.readToEnd();
  stable.socket.write("more");
  await stable.hear("more");
});

test("a machine's new ports get addresses at once, and lose them only after they stay away", async () => {
  await start([]);
  await expect(manager.enableSelected()).rejects.toThrow("Select a forgebay before enabling local previews.");
  await manager.setSelectedRuntimeContext(context());
  await manager.setSelectedPortState(state([port]));
  await manager.enableSelected();
  await manager.setSelectedPortState(state([port, 8080]));
  expect(manager.getSelectedState()).toMatchObject({
    enabled: true,
    hostname: `${label("harbor")}.localhost`,
    entries: [{ remotePort: port, localUrl: `http://${label("harbor")}.localhost:${port}`, status: "ready" }, {}],
  });

  // Makes 8080 go missing on a running, connected machine, applies the change after 1,999 ms and
  // lets 2,000 ms more pass. Setting context and ports again first undoes what the previous case
  // left behind.
  const loseOne = async (change: () => unknown) => {
    await manager.setSelectedRuntimeContext(context());
    await manager.setSelectedPortState(state([port]));
    vi.advanceTimersByTime(1_999);
    await change();
    vi.advanceTimersByTime(2_000);
    return manager.getSelectedState().entries.map(({ remotePort }) => remotePort);
  };
  // In the first case the port is reported again. In the others it is unknown which ports the
  // machine has, which must not count as a loss.
  for (const [what, change] of [
    ["back in time", () => manager.setSelectedPortState(state([port, 8080]))],
    ["machine falls asleep", () => manager.setSelectedRuntimeContext(context({ sleepPending: true }))],
    ["machine out of reach", () => manager.setSelectedPortState({ ...state([]), status: "stale" })],
    ["another machine's ports", () => manager.setSelectedPortState({ ...state([]), executionInstanceId: "other" })],
  ] as const) {
    expect(await loseOne(change), what).toEqual([port, 8080]);
  }
  expect(await loseOne(() => {})).toEqual([port]);
  // The entries change before saving and suppressing have finished, so these two have to be waited
  // for.
  await vi.waitFor(() => expect([saved[0]?.ports, suppressed]).toEqual([[port], [port]]));

  // Without a selected machine nothing is suppressed, but the pin goes on serving its address.
  await manager.setSelectedRuntimeContext(null);
  expect([suppressed, ports.isListening(port)]).toEqual([[], true]);
  // Takes effect because harbor isn't selected now. The last port state lists just 3000, so after
  // selecting harbor again 9000 has an address but no detected app.
  await manager.addRoutedPorts(state([9000]));
  expect(saved).toMatchObject([{ ports: [port, 9000] }]);
  await manager.setSelectedRuntimeContext(context());
  expect(manager.getSelectedState().entries).toMatchObject([{ status: "ready" }, { status: "app_not_detected" }]);
  await manager.disableSelected();
  expect([saved, suppressed, ports.isListening(port)]).toEqual([[], [], false]);
});

test("a port that is taken is retried until it is free", async () => {
  ports.refusals.set(port, "EADDRINUSE");
  await start([pin("harbor")]);
  await manager.setSelectedRuntimeContext(context());
  await manager.setSelectedPortState(state([port]));
  const message = `localhost:${port} is in use by another local process.`;
  expect(manager.getSelectedState().entries).toMatchObject([{ status: "local_port_in_use", message }]);
  expect(ports.readLeaseOwners()).toEqual({});

  const heard = vi.fn();
  // Subscribes after the setup, so that the single call comes from the retry. A retry publishes
  // only if the state has changed.
  manager.subscribe(heard);
  ports.refusals.clear();
  vi.advanceTimersByTime(1_000);
  await vi.waitFor(() => expect(heard).toHaveBeenCalledOnce());
  expect(heard.mock.lastCall![0].entries).toMatchObject([{ status: "ready", message: null }]);
});

test("the ports are free while nobody or another account is signed in", async () => {
  const readViewerUserId = vi.fn(async (): Promise<string | null> => "user_mira");
  // The pin belongs to one account, so its port must be closed for nobody and for the other
  // account, and open again when its owner returns.
  await start([pin("harbor", { userId: "user_mira" })], { readViewerUserId });
  await manager.setSelectedRuntimeContext(context());
  for (const [viewer, isListening] of [
    [null, false],
    ["user_tomas", false],
    ["user_mira", true],
  ] as const) {
    readViewerUserId.mockResolvedValue(viewer);
    await manager.handleAuthChange();
    expect([ports.isListening(port), manager.getSelectedState().enabled]).toEqual([isListening, isListening]);
    // No port state was set, so this account's new pin has no ports. Saving it must keep the first
    // account's pin.
    if (viewer === "user_tomas") await manager.enableSelected();
  }
  expect(saved.map(({ ports, userId }) => [userId, ports])).toEqual([
    ["user_mira", [port]],
    ["user_tomas", []],
  ]);

  // An account that can't be read counts as nobody, so the port is freed, but a retry follows
  // after 1,000 ms without another sign-in change.
  readViewerUserId.mockRejectedValueOnce(new Error("Too many files are open."));
  await manager.handleAuthChange();
  expect(ports.isListening(port)).toBe(false);
  vi.advanceTimersByTime(1_000);
  await vi.waitFor(() => expect(ports.isListening(port)).toBe(true));
});

test("this client's own forward gives up the port for a stable address", async () => {
  const forward = await ports.lease({ localPort: port });
  // Imitates the real order: the forward lets go of the port before `bind` runs the pass that
  // claims it.
  const handOverOrdinaryPort = vi.fn(async (_port: number, bind: () => Promise<void>) => {
    await forward.release();
    await bind();
    return true;
  });
  await start([pin("harbor")], { handOverOrdinaryPort });
  // `start` doesn't wait for the hand-over, whose own pass has to queue behind the first one.
  await vi.waitFor(() => expect(ports.isListening(port)).toBe(true));
  expect(handOverOrdinaryPort).toHaveBeenCalledOnce();
});

test("when the pins can't be saved, new addresses still work, and wake on request stays off", async () => {
  const savePersistedPins = vi.fn(async () => {});
  await start([pin("harbor")], { savePersistedPins });
  // The pin exists, but no machine is selected yet, so there is nothing to change.
  await expect(manager.setSelectedWakeOnRequest(true)).rejects.toThrow(
    "Enable local URLs before changing wake on request.",
  );
  await manager.setSelectedRuntimeContext(context());
  savePersistedPins.mockRejectedValueOnce(new Error("disk full"));
  await expect(manager.setSelectedWakeOnRequest(true)).rejects.toThrow("disk full");
  expect(manager.getSelectedState().wakeOnRequest).toBe(false);
  // Works only because the failed attempt restored the old value. If the flag had stayed on, this
  // call would return early without saving.
  await manager.setSelectedWakeOnRequest(true);
  expect(manager.getSelectedState().wakeOnRequest).toBe(true);

  savePersistedPins.mockRejectedValueOnce(new Error("disk full"));
  // The error is reported after the remaining steps have run, so the new port is suppressed and
  // served although its pin wasn't saved.
  await expect(manager.setSelectedPortState(state([port, 8080]))).rejects.toThrow("disk full");
  expect([suppressed, ports.isListening(8080)]).toEqual([[port, 8080], true]);
});

test("no port stays open after the client quits, not even one that was just being opened", async () => {
  await start([pin("harbor")]);
  const browser = await ports.visit(port);
  // Not awaited, so that quitting begins while 8080 is still being added. Waiting for it
  // afterwards shows that it settles and leaves no listener behind.
  const opening = manager.addRoutedPorts(state([8080]));
  await manager.prepareForQuit();
  await opening;
  // The browser has sent nothing, and quitting must still end its connection.
  await browser.readToEnd();
  expect([ports.isListening(port), ports.isListening(8080), ports.readLeaseOwners()]).toEqual([false, false, {}]);
});

async function start(pins: LocalPreviewPin[], deps: Partial<DesktopLocalPreviewManagerDeps> = {}): Promise<void> {
  saved = pins;
  suppressed = [];
  // The order matters: `ports` gives the basic dependencies, the fakes come next, and a test's own
  // `deps` override both.
  manager = createDesktopLocalPreviewManager({
    ...ports,
    // A copy, so that changes the manager makes to its pins don't show up in `saved` before it
    // saves them.
    getPersistedPins: () => structuredClone(pins),
    async savePersistedPins(next) {
      saved = next;
    },
    async setSuppressedRemotePorts(next) {
      suppressed = next;
    },
    handOverOrdinaryPort: async () => false,
    readViewerUserId: async () => "user_mira",
    ...deps,
  });
  await manager.start();
}

function pin(name: string, fields: Partial<LocalPreviewPin> = {}): LocalPreviewPin {
  const executionInstanceId = `inst-${name}`;
  const rest = { computeProvider: "e2b", projectFingerprint: "project", wakeOnRequest: false, ports: [port] } as const;
  // Replaces the readonly `ports` that `as const` produces with a new mutable array. `fields`
  // comes last so that a test can override anything.
  return { alias: name, executionInstanceId, ...rest, ports: [port], ...fields };
}

/**
 * Has the same identity as `pin("harbor")`, so selecting it finds that pin.
 */
function context(fields: object = {}) {
  const machine = { primaryAlias: "harbor", executionInstanceId: "inst-harbor", projectFingerprint: "project" };
  return { ...machine, computeProvider: "e2b", powerState: "running", sleepPending: false, ...fields };
}

/**
 * Belongs to harbor as well. Tests spread it and replace `status` or the ID to get a state that
 * doesn't tell harbor's ports.
 */
function state(remotePorts: number[]) {
  return {
    executionInstanceId: "inst-harbor",
    projectFingerprint: "project",
    status: "connected",
    entries: remotePorts.map((remotePort) => ({ remotePort, protocol: "http", status: "forwarded" })),
  };
}

function label(name: string): string {
  return deriveLocalPreviewHostnameLabel(`inst-${name}`);
}

function request(host: string): string {
  return `GET / HTTP/1.1\r\nHost: ${host}\r\n\r\n`;
}

/**
 * Takes "status|message". The body is the message and a line feed, hence the added 1: "Local
 * preview busy." has 19 characters and a length of 20. Reading to the end also checks that the
 * connection is closed.
 */
async function expectAnswer(client: { readToEnd(): Promise<string> }, expected: string): Promise<void> {
  const [status, message] = expected.split("|");
  expect(await client.readToEnd()).toBe(
    `HTTP/1.1 ${status}\r\nContent-Type: text/plain; charset=utf-8\r\nContent-Length: ${message!.length + 1}\r\n` +
      `Connection: close\r\n\r\n${message}\n`,
  );
}
