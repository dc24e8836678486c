import { once } from "node:events";
import { Server } from "node:net";
import { CodedError } from "@orvane/forgebay-core/coded-error";
import { holdTestPort } from "@orvane/forgebay-core/testing/hold-test-port";
import { afterEach, expect, test, vi } from "vitest";
import { createLocalhostPortCheck } from "./create-localhost-port-check.ts";

const probePort = vi.fn(async () => {});
const createCheck = (platform: NodeJS.Platform) =>
  createLocalhostPortCheck({ editorPorts: [29_997], platform, probePort });

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test.each(["0.0.0.0", "::", "127.0.0.1", "::1"])("a server on %s has its port until it ends", async (host) => {
  const check = createCheck("linux");
  const { port, server } = await holdTestPort(host);
  await expect(check(port)).rejects.toMatchObject({ code: "EADDRINUSE" });
  server.close();
  await once(server, "close");
  await check(port);
  // Taken ports are looked at every second, for months.
  expect(probePort).not.toHaveBeenCalled();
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
  vi.advanceTimersByTime(10_000);
  probePort.mockResolvedValue();
  await check(3000);
  await check(3000);
  expect(probePort).toHaveBeenCalledTimes(5);
  expect(listen).not.toHaveBeenCalled();
});

test.each(["darwin", "linux"] as const)("on %s nobody gets the editor's port, free or not", async (platform) => {
  await expect(createCheck(platform)(29_997, { isAwaited: true })).rejects.toMatchObject({ code: "EDITOR_PORT" });
});
