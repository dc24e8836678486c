/*
 * Tests the check that tells whether a localhost port is free: with real servers for Linux, and
 * with a mocked probe for macOS. A check remembers ports that it found taken and goes on refusing
 * them for a while, so that a server can restart without losing its port. The tests therefore move
 * a fake clock where that time matters, and create a new check where the memory would be in the
 * way.
 */
import { once } from "node:events";
import { Server } from "node:net";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { afterEach, expect, test, vi } from "vitest";
import { createLocalhostPortCheck } from "./create-localhost-port-check.ts";

const probePort = vi.fn(async () => {});
const createCheck = (platform: NodeJS.Platform, signInPorts: number[] = []) =>
  createLocalhostPortCheck({ editorPorts: [29_997], platform, probePort, signInPorts });

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(["0.0.0.0", "::", "127.0.0.1", "::1"])("a port is taken while a server listens on %s", async (host) => {
  const { port, server } = await holdTestPort(host);
  await expect(createCheck("linux")(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  await once(server.close(), "close");
  // Needs a new check: the one above has seen the port taken and would go on refusing it.
  await createCheck("linux")(port);
  // Taken ports are checked every second, possibly for months: that must not start a program each time.
  expect(probePort).not.toHaveBeenCalled();
});

/** One check: the seconds since the previous one, what the server does by then, and the expected answer. */
type Look = [seconds: number, server: "up" | "down", answer: "free" | "refused"];

// The wait counts from the last time the server was seen. In "ends", that is second 0: the port is
// refused at seconds 1 and 9, and free at 10. In "restarts", the server is seen again at second 6,
// so second 11 is just 5 seconds later and still refused.
test.each<[string, ...Look[]]>([
  ["was never there", [0, "down", "free"]],
  ["ends", [0, "up", "refused"], [1, "down", "refused"], [8, "down", "refused"], [1, "down", "free"]],
  ["restarts", [0, "up", "refused"], [1, "down", "refused"], [5, "up", "refused"], [5, "down", "refused"]],
  ["ended while nobody checked", [0, "up", "refused"], [3600, "down", "free"]],
])("simultaneous checks agree about a port whose server %s", async (_name, ...looks) => {
  // Fakes the clock alone; the sockets need real timers and events.
  vi.useFakeTimers({ toFake: ["performance"] });
  const check = createCheck("linux");
  const { port, server } = await holdTestPort("127.0.0.1");
  const ask = async () => {
    const [answer] = await Promise.allSettled([check(port)]);
    return answer.status === "fulfilled" ? "free" : "refused";
  };
  for (const [seconds, state, answer] of looks) {
    vi.advanceTimersByTime(seconds * 1_000);
    if (state === "up" && !server.listening) await once(server.listen(port, "127.0.0.1"), "listening");
    if (state === "down" && server.listening) await once(server.close(), "close");
    // On Linux the check opens the port to test it, so two at once must not mistake each other for
    // a server.
    expect(await Promise.all([ask(), ask()])).toEqual([answer, answer]);
  }
  server.close();
});

test.each([
  ["a sign-in needs it", true],
  ["this client itself listened there for a sign-in", false],
])("a port is free as soon as its server ends if %s", async (_name, isAwaited) => {
  const { port, server } = await holdTestPort("127.0.0.1");
  const check = createCheck("linux", isAwaited ? [] : [port]);
  await expect(check(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  await once(server.close(), "close");
  // The same check as before and no clock moved: both exceptions skip the wait altogether.
  await check(port, { isAwaited });
});

test("on macOS the port is probed instead of opened, and only every ten seconds unless a sign-in waits", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const listen = vi.spyOn(Server.prototype, "listen");
  const check = createCheck("darwin");
  probePort.mockRejectedValue(new CodedError("taken", "EADDRINUSE"));
  // The sign-in forces the second probe at 9,999 ms, and its answer starts the ten seconds again:
  // 9,999 ms later it still holds, and 1 ms after that the third probe runs.
  for (const { after, isAwaited, probes } of [
    { after: 0, isAwaited: false, probes: 1 },
    { after: 9_999, isAwaited: false, probes: 1 },
    { after: 0, isAwaited: true, probes: 2 },
    { after: 9_999, isAwaited: false, probes: 2 },
    { after: 1, isAwaited: false, probes: 3 },
  ]) {
    vi.advanceTimersByTime(after);
    await expect(check(3000, { isAwaited })).rejects.toThrow("taken");
    expect(probePort).toHaveBeenCalledTimes(probes);
  }
  probePort.mockResolvedValue();
  // The fourth probe finds the port free, yet the check still refuses it, and keeps to that for
  // another 9,999 ms. The fifth probe, at 10,000 ms, frees it.
  for (const after of [10_000, 9_999]) {
    vi.advanceTimersByTime(after);
    await expect(check(3000)).rejects.toThrow("taken");
    expect(probePort).toHaveBeenCalledTimes(4);
  }
  vi.advanceTimersByTime(1);
  await check(3000);
  expect(probePort).toHaveBeenCalledTimes(5);
  expect(listen).not.toHaveBeenCalled();
});

test.each(["darwin", "linux"] as const)("on %s nobody gets the editor's port, free or not", async (platform) => {
  // Even a waiting sign-in, which overrides the wait for other ports, doesn't open this one.
  await expect(createCheck(platform)(29_997, { isAwaited: true })).rejects.toMatchObject({ code: "EDITOR_PORT" });
});
