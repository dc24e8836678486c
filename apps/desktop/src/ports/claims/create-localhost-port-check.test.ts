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

test.each(["0.0.0.0", "::", "127.0.0.1", "::1"])("a server on %s has its port until it ends", async (host) => {
  const { port, server } = await holdTestPort(host);
  await expect(createCheck("linux")(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  await once(server.close(), "close");
  await createCheck("linux")(port);
  // Taken ports are looked at every second, for months.
  expect(probePort).not.toHaveBeenCalled();
});

/** With the seconds since the last one. */
type Look = [seconds: number, server: "up" | "down", answer: "free" | "refused"];

test.each<[string, ...Look[]]>([
  ["was never there", [0, "down", "free"]],
  ["ends", [0, "up", "refused"], [1, "down", "refused"], [8, "down", "refused"], [1, "down", "free"]],
  ["restarts", [0, "up", "refused"], [1, "down", "refused"], [5, "up", "refused"], [5, "down", "refused"]],
  ["ended while nobody looked", [0, "up", "refused"], [3600, "down", "free"]],
])("two wait for the port of a server that %s", async (_name, ...looks) => {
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
    expect(await Promise.all([ask(), ask()])).toEqual([answer, answer]);
  }
  server.close();
});

test.each([
  ["a sign-in needs the port now", true],
  ["it was this client's own, for a sign-in", false],
])("nobody waits for a server to come back: %s", async (_name, isAwaited) => {
  const { port, server } = await holdTestPort("127.0.0.1");
  const check = createCheck("linux", isAwaited ? [] : [port]);
  await expect(check(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  await once(server.close(), "close");
  await check(port, { isAwaited });
});

test("macOS is asked without listening beside a port's server, and every ten seconds unless somebody waits", async () => {
  vi.useFakeTimers({ toFake: ["performance"] });
  const listen = vi.spyOn(Server.prototype, "listen");
  const check = createCheck("darwin");
  probePort.mockRejectedValue(new CodedError("taken", "EADDRINUSE"));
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
  await expect(createCheck(platform)(29_997, { isAwaited: true })).rejects.toMatchObject({ code: "EDITOR_PORT" });
});
