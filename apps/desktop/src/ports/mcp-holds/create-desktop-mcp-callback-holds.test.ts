/*
 * Checks how a localhost port is held for a sign-in, so that the browser's callback reaches the
 * agent's machine. A test asks for a hold with request() and then looks at the returned status,
 * the open listeners and the lease owners. Both the fake ports and the holds are made anew for
 * each test. A test that needs other dependencies replaces the holds through create() before its
 * first hold, since the cleanup releases only the current ones.
 */
import { EventEmitter } from "node:events";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import type { PlatformWebContents } from "../../platform/web-contents.ts";
import { createDesktopLocalPreviewManager } from "../previews/create-desktop-local-preview-manager.ts";
import { deriveLocalPreviewHostnameLabel } from "../previews/derive-local-preview-hostname-label.ts";
import { createTestPorts } from "../testing.ts";
import {
  createDesktopMcpCallbackHolds,
  type DesktopMcpCallbackHolds,
  type DesktopMcpCallbackHoldsDeps,
} from "./create-desktop-mcp-callback-holds.ts";

const port = 4100;
/**
 * Leads the machine's port 4100 to local port 5000, so a callback to localhost:4100 wouldn't be
 * covered by this rule.
 */
const MAPPED = { remote: { startPort: port, endPort: port }, localStartPort: 5000, action: "forward", id: "rule" };

let ports: ReturnType<typeof createTestPorts>;
let holds: DesktopMcpCallbackHolds;
beforeEach(() => {
  // Only these timers are faked. The sockets in these tests are real and need the rest of the
  // event loop to go on.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval"] });
  for (const level of ["info", "error"] as const) vi.spyOn(console, level).mockImplementation(() => {});
  ports = createTestPorts();
  holds = create();
});
afterEach(async () => {
  await holds.releaseAll();
  ports.close();
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test("forwards the browser to the agent on its machine until the sign-in ends", async () => {
  // Two requests with the same id at the same time both succeed and share one lease.
  const requests = [holds.hold(request()), holds.hold(request())];
  expect(await Promise.all(requests)).toEqual([{ status: "ready" }, { status: "ready" }]);
  expect(ports.readLeaseOwners()).toEqual({ [port]: "desktop:mcp-callback" });
  const browser = await ports.visit(port, "code=7");
  expect(await browser.hear("code=7")).toBe(`inst-harbor:${port} code=7`);

  await holds.release("sign-in");
  expect(ports.isListening(port)).toBe(false);
  expect(ports.readLeaseOwners()).toEqual({});
  // Releasing closes the listener at once but leaves the open connection, which ends only after a
  // delay. Advancing the clock by two seconds covers that delay.
  expect(browser.socket.closed).toBe(false);
  vi.advanceTimersByTime(2_000);
  await browser.readToEnd();
});

test.each([
  ["nobody", {}, "ready", true],
  ["an fgb tool that already leads there", { holder: "fgbd", ownerKey: "manual" }, "ready", false],
  ["an fgb tool for another machine", { holder: "fgbd", instanceId: "inst-other" }, "conflict", false],
  ["this client's forward of another machine", { instanceId: "inst-other" }, "conflict", false],
  ["a stable address of the machine", { ownerKey: "desktop:local-preview" }, "conflict", false],
] as const)("for a port held by $0, a hold reports $2", async (_name, lease, status, listens) => {
  // The first row has none of these fields, so its port stays without a lease.
  if ("holder" in lease || "instanceId" in lease || "ownerKey" in lease)
    await ports.lease({ localPort: port, ...lease });
  expect(await holds.hold(request())).toEqual({ status });
  expect(ports.isListening(port)).toBe(listens);
});

// The first row also has the mapping rule, which shows that "disabled" is reported before
// "mapped".
test.each([
  [{ enabled: false, rules: [MAPPED] }, "disabled"],
  [{ defaultAction: "do_not_forward" }, "excluded"],
  [{ rules: [MAPPED] }, "mapped"],
])("a hold reports why the project's rules don't forward its port: %j", async (policy, reason) => {
  const portForwarding = { configurationRevision: 1, enabled: true, defaultAction: "forward", rules: [], ...policy };
  expect(await holds.hold(request({ portForwarding }))).toEqual({ status: "forwarding_disabled", reason });
  // The same id succeeds right after the refusal, so a refused hold doesn't stand in the way of
  // the next.
  expect(await holds.hold(request())).toEqual({ status: "ready" });
});

test("an unavailable port is a conflict, other errors are thrown, and both leave nothing behind", async () => {
  // This code means that the port can't be had, which is an answer for the caller. EMFILE says
  // nothing about the port, so it is thrown.
  ports.refusals.set(port, "LOW_PORT_NEEDS_RULE");
  expect(await holds.hold(request())).toEqual({ status: "conflict" });
  ports.refusals.set(port, "EMFILE");
  await expect(holds.hold(request())).rejects.toMatchObject({ code: "EMFILE" });
  expect(ports.readLeaseOwners()).toEqual({});
  ports.refusals.clear();
  expect(await holds.hold(request())).toEqual({ status: "ready" });
});

test("a port that was freed for the sign-in is checked again", async () => {
  holds = create({
    // Refuses unless the caller says that it awaits the port, so the hold is ready only if it
    // passes that option.
    async checkLocalhostPort(_port, { isAwaited } = {}) {
      if (!isAwaited) throw new CodedError("It was in use a moment ago.", "EADDRINUSE");
    },
  });
  expect(await holds.hold(request())).toEqual({ status: "ready" });
});

test("this client's own forward gives up the port for the sign-in", async () => {
  const forward = await ports.lease({ localPort: port });
  holds = create({
    async handOverOrdinaryPort({ bindListener, ...target }) {
      expect(target).toEqual({ localPort: port, executionInstanceId: "inst-harbor", remotePort: port });
      // The forward's lease has to go first, because bindListener takes a lease on the same port
      // for the sign-in.
      await forward.release();
      await bindListener();
      return true;
    },
  });
  expect(await holds.hold(request())).toEqual({ status: "ready" });
  expect(ports.readLeaseOwners()).toEqual({ [port]: "desktop:mcp-callback" });
});

test("a sign-in takes over plain localhost, and stable addresses on the port keep working", async () => {
  const machine = { alias: "lagoon", computeProvider: "e2b", executionInstanceId: "inst-lagoon" } as const;
  const previews = createDesktopLocalPreviewManager({
    ...ports,
    getPersistedPins: () => [{ ...machine, projectFingerprint: "project", wakeOnRequest: false, ports: [port] }],
    savePersistedPins: async () => {},
    setSuppressedRemotePorts: async () => {},
    handOverOrdinaryPort: async () => false,
    readViewerUserId: async () => "user",
  });
  await previews.start();
  // Before the sign-in, plain localhost on this port leads to lagoon. The last check expects that
  // route to be back after the release.
  previews.attachSelectedOrdinaryRoute({ ...machine, localPort: port, remotePort: port });
  // The previews already listen on the port, so the sign-in joins their listener as a route.
  holds = create({ attachToLocalPreviewListener: previews.attachSignInRoute });
  const ask = async (host: string) => {
    const browser = await ports.visit(port, `GET /?code=7 HTTP/1.1\r\nHost: ${host}:${port}\r\n\r\n`);
    // The answer starts with the machine and its port, as in "inst-harbor:4100", so the part
    // before the first colon is the machine.
    return (await browser.hear("\r\n\r\n")).split(":")[0];
  };

  expect(await holds.hold(request())).toEqual({ status: "ready" });
  expect(await ask("localhost")).toBe("inst-harbor");
  expect(await ask(`${deriveLocalPreviewHostnameLabel("inst-lagoon")}.localhost`)).toBe("inst-lagoon");
  await holds.release("sign-in");
  expect(await ask("localhost")).toBe("inst-lagoon");
  await previews.prepareForQuit();
});

test("a new sign-in ends the previous sign-in's hold, even if that is still being released", async () => {
  await holds.hold(request());
  // Not awaited, so the next hold is requested while this release is still under way.
  const released = holds.release("sign-in");
  expect(await holds.hold({ ...request(), holdId: "next" })).toEqual({ status: "ready" });
  await released;
  // Nothing releases "next" here: the hold on port 4101 must end it, and so port 4100 is closed
  // below.
  expect(await holds.hold({ ...request(), holdId: "last", callbackPort: port + 1 })).toEqual({ status: "ready" });
  expect([ports.isListening(port), ports.isListening(port + 1)]).toEqual([false, true]);
});

test("a hold ends when its page navigates, crashes or closes", async () => {
  const navigation = { url: "https://frame.example/", isMainFrame: true, isSameDocument: false };
  // Navigation inside a frame or within the same document leaves the page that began the sign-in
  // in place, so the hold stays.
  for (const [event, detail, ends] of [
    ["did-start-navigation", { ...navigation, isMainFrame: false }, false],
    ["did-start-navigation", { ...navigation, isSameDocument: true }, false],
    ["did-start-navigation", navigation, true],
    ["render-process-gone", {}, true],
    ["destroyed", undefined, true],
  ] as const) {
    const page = new EventEmitter();
    await holds.hold(request(), { sender: page as unknown as PlatformWebContents });
    page.emit(event, detail);
    // A standing hold listens for three events on the page, and an ended one has removed its
    // listeners. The release below ends the holds that still stand, so every row finishes with a
    // closed port and no listeners.
    expect(page.eventNames()).toHaveLength(ends ? 0 : 3);
    await holds.release("sign-in");
    expect(ports.isListening(port)).toBe(false);
    expect(page.eventNames()).toEqual([]);
  }
});

test.each(["viewer", "port", "hand-over"])("a release cancels a hold that still waits for the %s", async (stage) => {
  // The lease makes the port taken, which leads the hold to the hand-over stage.
  if (stage === "hand-over") await ports.lease({ localPort: port });
  const ends: Promise<void>[] = [];
  // Starts the release in the middle of the hold, when the tested stage is reached. It isn't
  // awaited here, so the stage goes on while the release runs.
  const releaseAt = (at: string) => void (at === stage && ends.push(holds.release("sign-in")));
  holds = create({
    async readViewerUserId() {
      releaseAt("viewer");
      return "user";
    },
    async listenOnLocalhostPort(claim) {
      releaseAt("port");
      return ports.listenOnLocalhostPort(claim);
    },
    async handOverOrdinaryPort({ bindListener }) {
      releaseAt("hand-over");
      await bindListener();
      return true;
    },
  });
  expect(await holds.hold(request())).toEqual({ status: "cancelled" });
  // Exactly one release shows that the stage was reached, so the result above isn't "cancelled"
  // for another reason.
  expect(ends).toHaveLength(1);
  await ends[0];
  expect(ports.isListening(port)).toBe(false);
  // The lease that the test took for the hand-over may remain, so only the sign-in's owner must be
  // absent.
  expect(Object.values(ports.readLeaseOwners())).not.toContain("desktop:mcp-callback");
});

test("needs a signed-in account and a complete request", async () => {
  holds = create({ readViewerUserId: async () => null });
  expect(await holds.hold(request())).toEqual({ status: "cancelled" });
  // Null is passed as the whole request, and the others each spoil one field. 65,536 is one more
  // than the highest port.
  for (const wrong of [null, { holdId: " " }, { callbackPort: 65_536 }, { callbackPort: "4100" }, { context: null }]) {
    await expect(holds.hold(wrong && { ...request(), ...wrong })).rejects.toThrow("Invalid MCP callback hold request.");
  }
  // The policy may be left out, as request() does, but one that is given must be well formed.
  await expect(holds.hold(request({ portForwarding: { rules: 1 } }))).rejects.toThrow("Invalid MCP callback hold");
});

/**
 * By default an account is signed in, no preview shares its listener and no forward gives up its
 * port, so a hold has to claim the port itself.
 */
function create(deps: Partial<DesktopMcpCallbackHoldsDeps> = {}) {
  return createDesktopMcpCallbackHolds({
    ...ports,
    attachToLocalPreviewListener: async () => null,
    handOverOrdinaryPort: async () => false,
    readViewerUserId: async () => "user",
    ...deps,
  });
}

/**
 * The primary and the executing machine differ, so the expected "inst-harbor" also shows that the
 * hold follows the executing one.
 */
function request(context: object = {}) {
  return {
    holdId: "sign-in",
    callbackPort: port,
    context: {
      primaryAlias: "harbor",
      primaryInstanceId: "inst-primary",
      executionInstanceId: "inst-harbor",
      computeProvider: "e2b",
      projectFingerprint: "project",
      ...context,
    },
  };
}
