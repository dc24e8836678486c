import { once } from "node:events";
import http from "node:http";
import net from "node:net";
import { buffer, text } from "node:stream/consumers";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { type Service, startService } from "../../../../../tools/service/src/service.ts";
import type { DesktopProxySocketTarget } from "./create-desktop-port-forward-runtime-adapter.ts";
import { createForwards, createTcpServers, pour } from "./testing.ts";

const MEGABYTE = 1024 * 1024;

const servers = createTcpServers();
let service: Service;
let forwards: Awaited<ReturnType<typeof createForwards>>;
beforeAll(async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startService();
  forwards = await createForwards(service, service.control.sessions.start("user_mira").token);
});
afterAll(async () => {
  servers.close();
  await forwards?.close();
  await service?.close();
});
afterEach(() => service.control.machines.recover());

function connect(port: number): net.Socket {
  return net.connect({ port, host: "127.0.0.1" });
}

/** Returns everything that arrives until the end, or the code of the failure. */
function readAll(socket: net.Socket): Promise<string> {
  return text(socket).catch((error: NodeJS.ErrnoException) => error.code ?? error.message);
}

/** Starts a server on a machine, and returns the local port that is forwarded to the server. */
async function serve(onConnection: (socket: net.Socket) => void, target: Partial<DesktopProxySocketTarget> = {}) {
  const { alias = "harbor-api" } = target;
  const host = service.control.machines.addressOf({ instanceId: `inst-${alias}` });
  return forwards.forward(await servers.listen(onConnection, host), target);
}

async function waitUntilStalled(progress: { sentBytes: number }): Promise<void> {
  let last = -1;
  await vi.waitFor(
    () => {
      const before = last;
      last = progress.sentBytes;
      expect(last).toBe(before);
    },
    { interval: 1_000 },
  );
}

test("a machine's web server can be reached under this computer's names, but not under a website's", async () => {
  const seen: (string | undefined)[] = [];
  const web = http.createServer((request, response) => {
    seen.push(request.headers.host);
    response.end("hello");
  });
  const port = await serve((socket) => web.emit("connection", socket));
  const ask = async (host: string) => {
    const request = http.get({ port, host: "127.0.0.1", headers: { host }, agent: false });
    const [response] = (await once(request, "response")) as [http.IncomingMessage];
    return [response.statusCode, await text(response)];
  };
  expect(await ask(`localhost:${port}`)).toEqual([200, "hello"]);
  expect(await ask("rebound.evil.example")).toEqual([421, expect.stringContaining("only accepts local")]);
  expect(seen).toEqual([`localhost:${port}`]);
});

test("a server that speaks first is heard by a program that says nothing", async () => {
  const port = await serve((socket) => socket.write("220 ready\r\n"));
  const client = connect(port);
  expect(String((await once(client, "data"))[0])).toBe("220 ready\r\n");
  client.destroy();
});

test("a large answer waits for a slow reader, and arrives complete although its server closes", async () => {
  const size = 64 * MEGABYTE;
  let progress = { sentBytes: 0 };
  const port = await serve((socket) => {
    progress = pour(socket, size);
  });
  const client = connect(port);
  client.pause();
  await vi.waitFor(() => expect(progress.sentBytes).toBeGreaterThan(0));
  await waitUntilStalled(progress);
  expect(progress.sentBytes).toBeLessThan(size / 2);
  expect((await buffer(client)).length).toBe(size);
});

test("a large upload waits for a slow server, and arrives complete although its sender hangs up", async () => {
  const size = 64 * MEGABYTE;
  const accepted = Promise.withResolvers<net.Socket>();
  const port = await serve((socket) => accepted.resolve(socket.pause()));
  const client = connect(port);
  const progress = pour(client, size);
  const server = await accepted.promise;
  await waitUntilStalled(progress);
  expect(progress.sentBytes).toBeLessThan(size / 2);
  expect((await buffer(server)).length).toBe(size);
});

test.each(["requests:1|c\n", "PING"])(
  "%j arrives even when its sender closes its side before the tunnel is open",
  async (word) => {
    const heard = Promise.withResolvers<string>();
    const port = await serve((socket) => heard.resolve(readAll(socket)));
    connect(port).end(word).resume();
    expect(await heard.promise).toBe(word);
  },
);

test("an interrupted answer doesn't look complete", async () => {
  const port = await serve((socket) => socket.write("half"));
  const client = connect(port);
  await once(client, "readable");
  service.control.machines.dropConnections();
  expect(await readAll(client)).toBe("ECONNRESET");
});

test.each([
  ["has no server on the port", "Nothing listens on port 9.", null],
  ["has another identity", "Managed daemon identity does not match the selected runtime.", { kind: "wrong-identity" }],
  ["can't confirm the grant", "Managed daemon authorization confirmation is invalid.", { kind: "wrong-confirmation" }],
  ["stays too old for grants", "Connection refused: grant_auth_unavailable.", { kind: "grants-unavailable" }],
  ["stays unreachable", "socket hang up", { kind: "drop" }],
] as const)("a machine that %s gets no data, and the client's connection is reset", async (_name, reason, fault) => {
  const heard = vi.fn();
  const port = fault ? await serve(heard) : await forwards.forward(9);
  if (fault) await service.control.machines.fail(fault);
  const client = connect(port);
  client.write("secret");
  expect(await readAll(client)).toBe("ECONNRESET");
  expect(forwards.failures.at(-1)).toBe(reason);
  expect(heard).not.toHaveBeenCalled();
});

test("only connections that may wake a machine wake it, and simultaneous ones share lookups", async () => {
  const { events } = service.control;
  const countCalls = (name: string) =>
    events.events.filter((event) => event.kind === "backend-call" && event.name.endsWith(name)).length;
  const target = { alias: "ledger-docs", wakeSource: "desktop_local_preview" } as const;
  const greet = (socket: net.Socket) => socket.end("awake");

  const asleep = await serve(greet, target);
  expect(await readAll(connect(asleep))).toBe("ECONNRESET");
  const waking = await serve(greet, { ...target, allowWake: true });
  expect(await readAll(connect(waking))).toBe("awake");

  events.clear();
  const clients = Array.from({ length: 5 }, () => readAll(connect(asleep)));
  expect(await Promise.all(clients)).toEqual(Array(5).fill("awake"));
  expect(countCalls(":issueForViewer")).toBe(5);
  expect(countCalls(":getTargetForViewer")).toBeLessThan(5);
});
