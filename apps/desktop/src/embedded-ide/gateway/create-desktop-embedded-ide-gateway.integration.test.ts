/*
 * Runs the gateway against a real HTTP and WebSocket server that plays the IDE at the machine's
 * address, with a started service and its forwards in between. Most tests share the one gateway
 * from `beforeAll` and talk to it over raw sockets or ordinary clients. The fake IDE chooses its
 * behaviour by path and records normal requests in `seen`, while the gateway's log goes to `log`.
 * A test that checks `seen` empties it first, because both lists live as long as the suite.
 */
import { once } from "node:events";
import { mkdirSync, mkdtempSync, readdirSync, rmSync } from "node:fs";
import http from "node:http";
import net from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { text } from "node:stream/consumers";
import { EMBEDDED_IDE_SERVER_PORT } from "@orvane/forgebay-core/machine-protocols/well-known-ports";
import { afterAll, afterEach, beforeAll, expect, test, vi } from "vitest";
import { WebSocket, WebSocketServer } from "ws";
import { type Service, startService } from "../../../../../tools/service/src/service.ts";
import { createForwards } from "../../ports/tunnel/testing.ts";
import {
  createDesktopEmbeddedIdeGateway,
  type DesktopEmbeddedIdeGateway,
} from "./create-desktop-embedded-ide-gateway.ts";

/**
 * The refusal cases are derived from this value: one drops the last character, another turns the
 * last "c" into "d", which keeps the length.
 */
const capability = "c".repeat(43);
const right = `X-Orvane-Ide-Capability: ${capability}`;
/**
 * The gateways' runtime folders all lie in here, so that one removal at the end clears them.
 */
const runtimeRoot = mkdtempSync(join(tmpdir(), "ide-"));

let service: Service;
let forwards: Awaited<ReturnType<typeof createForwards>>;
let gateway: DesktopEmbeddedIdeGateway;
const log: string[] = [];
/** The connection of a response without a length. */
let unframed: net.Socket | undefined;
/** The requests that the IDE has received. */
const seen: { headers: string[]; body: string; target: string }[] = [];

/**
 * Connections that have already carried a request. They let `/late` tell a reused connection from
 * a new one.
 */
const used = new WeakSet<net.Socket>();

const ide = http.createServer(async (request, response) => {
  const { method, rawHeaders, socket, url } = request;
  // Hangs up without an answer, as if an idle connection closed just when the request arrived. The
  // check must come before `used.add`, or a new connection would be refused, too.
  if (url === "/late" && used.has(socket)) return void socket.end();
  used.add(socket);
  // `LIES` is declared further down, which works because it is read only when a request comes in.
  const lie = url && LIES[url];
  if (lie) return void socket.end(lie);
  if (url === "/unframed") {
    unframed = socket;
    // Written to the socket directly, since `response` would add framing. With neither a length
    // nor chunks, the end of the connection is the end of the body.
    return void socket.write("HTTP/1.1 200 OK\r\n\r\ntext");
  }
  if (url === "/endless") return void response.write("It begins.");
  seen.push({ headers: rawHeaders, body: await text(request), target: `${method} ${url}` });
  // An unusual status and reason and a repeated header show that the gateway passes on the IDE's
  // own answer.
  response.writeHead(207, "Of Several Kinds", [...["Set-Cookie", "a=1"], ...["Set-Cookie", "b=2"]]);
  response.end("x".repeat(3_000_000));
});
/**
 * Answers that break HTTP or promise something else, sent as raw bytes. `/half`, for example,
 * announces 100 bytes and ends after 4.
 */
const LIES: Record<string, string> = {
  "/half": "HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\nhalf",
  "/reason": "HTTP/1.1 200 \x01\x02\r\nContent-Length: 0\r\n\r\n",
  "/status": "HTTP/1.1 099 Low\r\nContent-Length: 0\r\n\r\n",
  "/protocol": "HTTP/1.1 101 Switching Protocols\r\nConnection: upgrade\r\nUpgrade: other\r\n\r\n",
  "/nonsense": "I am not a server.\r\n\r\n",
};

beforeAll(async () => {
  for (const level of ["info", "warn"] as const) vi.spyOn(console, level).mockReturnValue();
  service = await startService();
  forwards = await createForwards(service, service.control.sessions.start("user_mira").token);
  // Each WebSocket first receives the headers of its own upgrade request, which shows what the
  // gateway forwarded. After that it gets its messages back.
  new WebSocketServer({ server: ide }).on("connection", (socket, { headers }) => {
    socket.send(JSON.stringify(headers));
    socket.on("message", (data, isBinary) => socket.send(data, { binary: isBinary }));
  });
  ide.listen(EMBEDDED_IDE_SERVER_PORT, service.control.machines.addressOf({ instanceId: "inst-harbor-api" }));
  await once(ide, "listening");
  gateway = await open();
});
// One test puts the machine to sleep. Without this, the tests after it would get 502.
afterEach(() => {
  service.control.store.change(({ machines }) => {
    machines[0]!.power = "running";
  });
});
afterAll(async () => {
  // The question marks matter when `beforeAll` failed halfway; the rest can then still be cleaned
  // up.
  await gateway?.dispose();
  ide.closeAllConnections();
  ide.close();
  await forwards?.close();
  await service?.close();
  rmSync(runtimeRoot, { recursive: true });
});

function open(localPort = 0, runtimeDirectory = mkdtempSync(join(runtimeRoot, "run-")), lines = log) {
  return createDesktopEmbeddedIdeGateway({
    alias: "harbor-api",
    capability,
    computeProvider: "e2b",
    executionInstanceId: "inst-harbor-api",
    localPort,
    // Turns an entry into a line such as "request start /save". Parts that are missing drop out,
    // so a tunnel's end reads "transport disconnected".
    log: (event, { path, status }: { path?: string; status?: unknown }) => {
      lines.push([event, status, path].filter(Boolean).join(" "));
    },
    openProxySocket: forwards.openProxySocket,
    runtimeDirectory,
  });
}

/** Sends a raw request and returns the whole response. */
async function send(target: string, headers: string[], body = ""): Promise<string> {
  // A bare socket allows requests that an HTTP client would not send, such as two Host headers.
  // "Connection: close" ends the stream after the answer, so `text` can finish, and a connection
  // error becomes the returned text. Latin-1 sends "\xfc" as a single byte.
  const socket = net.connect(gateway.port, "127.0.0.1");
  socket.write([`${target} HTTP/1.1`, "Connection: close", ...headers, "", body].join("\r\n"), "latin1");
  return text(socket).catch((error: Error) => error.message);
}

const upgrade = ["Connection: upgrade", "Upgrade: websocket"];

// The headers are functions of the host because the port isn't known yet when this table is built.
// The host is checked before the capability: the third case lacks both and gets 421, not 401.
test.each<[string, (host: string) => string[], number]>([
  ["another name of this computer", (host) => [`Host: ${host.replace("127.0.0.1", "localhost")}`, right], 421],
  ["two Host headers", (host) => [`Host: ${host}`, `host: ${host}`, right], 421],
  ["neither a Host header nor the capability", () => [], 421],
  ["no capability", (host) => [`Host: ${host}`], 401],
  ["the capability twice", (host) => [`Host: ${host}`, right, right], 401],
  ["a capability that is too short", (host) => [`Host: ${host}`, right.slice(0, -1)], 401],
  ["a wrong capability", (host) => [`Host: ${host}`, right.replace(/c$/, "d")], 401],
])("a request with %s is refused", async (_case, headers, status) => {
  seen.length = 0;
  const lines = headers(`127.0.0.1:${gateway.port}`);
  expect(await send("GET /", lines)).toContain(`HTTP/1.1 ${status} `);
  expect(await send("GET /", [...upgrade, ...lines])).toContain(`HTTP/1.1 ${status} `);
  expect(seen).toEqual([]);
});

test("requests reach the IDE unchanged, but without the capability, and its answers arrive whole", async () => {
  seen.length = 0;
  const headers = [`Host: 127.0.0.1:${gateway.port}`, right, "Accept: a", "X-Name: \xfc", "accept: b"];
  const answer = await send("POST /save?file=a%20b", [...headers, "Content-Length: 4"], "text");
  expect(answer).toContain("HTTP/1.1 207 Of Several Kinds\r\nSet-Cookie: a=1\r\nSet-Cookie: b=2\r\n");
  // Chunk sizes can split the long run of x's, so its pieces are joined before counting.
  expect(answer.match(/x+/g)?.join("").length).toBeGreaterThanOrEqual(3_000_000);
  // An array contains only whole entries, so this also proves that the query is left out of the
  // log.
  expect(log).toContain("request start /save");
  const [request] = seen;
  expect(request).toMatchObject({ body: "text", target: "POST /save?file=a%20b" });
  // "Accept: a" and "accept: b" were sent with X-Name between them. They arrive next to each
  // other, both under the first spelling, and "\xfc" is intact.
  expect(request!.headers.join("\n")).toContain("Accept\na\nAccept\nb\nX-Name\n\xfc");
  expect(request!.headers.join().toLowerCase()).not.toContain("capability");
});

// Another site's origin matters only for methods that may change things. "the IDE itself" stands
// in for the gateway's origin, which doesn't exist yet when the table is built.
test.each([
  ["GET", "https://framed.example", 207],
  ["POST", "https://framed.example", 401],
  ["POST", "null", 401],
  ["POST", "the IDE itself", 207],
])("a %s request whose origin is %s gets status %i", async (method, site, status) => {
  const origin = site === "the IDE itself" ? gateway.origin : site;
  expect(await send(`${method} /`, [`Host: 127.0.0.1:${gateway.port}`, right, `Origin: ${origin}`])).toContain(
    `HTTP/1.1 ${status} `,
  );
});

test("a WebSocket of the IDE's own page reaches the IDE, until the machine falls asleep", async () => {
  const connect = (origin = gateway.origin) =>
    new WebSocket(`${gateway.origin}/socket`, { headers: { "x-orvane-ide-capability": capability }, origin });
  // An upgrade counts as a request that may change things, so a foreign origin is refused although
  // the capability is right.
  await expect(once(connect("https://framed.example"), "open")).rejects.toThrow("401");
  const socket = connect();
  // Waits for the message rather than for "open", since the server sends it at once and it could
  // be missed in between.
  const [headers] = await once(socket, "message");
  expect(JSON.parse(String(headers))).toMatchObject({ host: `127.0.0.1:${gateway.port}` });
  expect(String(headers)).not.toContain("capability");
  const message = Buffer.alloc(2_000_000, 7);
  socket.send(message);
  expect(((await once(socket, "message"))[0] as Buffer).equals(message)).toBe(true);

  // Listens before the power changes, so that the event can't slip by.
  const closed = once(socket, "close");
  service.control.store.change(({ machines }) => {
    machines[0]!.power = "sleeping";
  });
  await closed;
  await expect(once(connect(), "open")).rejects.toThrow("502");
  const lines = [`Host: 127.0.0.1:${gateway.port}`, right];
  expect(await send("GET /", lines)).toMatch(/^HTTP\/1.1 502 .*Embedded IDE unavailable.\n/s);
  // The failed attempts must not have woken the machine.
  expect(service.control.store.model.machines[0]!.power).toBe("sleeping");
});

test("a request is sent again if its idle connection was just closed, unless that isn't safe", async () => {
  const ask = async (method: string, path: string) => {
    const headers = { "x-orvane-ide-capability": capability };
    const request = http.request(gateway.origin + path, { headers, method }).end();
    const [answer] = (await once(request, "response")) as [http.IncomingMessage];
    // Reading to the end frees the connection for reuse by the next request.
    await text(answer);
    return answer.statusCode;
  };
  // The first request leaves an idle connection on which `/late` is then cut off. The GET is
  // repeated on a new connection and succeeds; a POST might take effect twice, so it ends with
  // 502.
  expect([await ask("GET", "/"), await ask("GET", "/late")]).toEqual([207, 207]);
  expect([await ask("GET", "/"), await ask("POST", "/late")]).toEqual([207, 502]);
});

test.each(Object.keys(LIES))("an invalid answer to %s fails only that request", async (target) => {
  const lines = [`Host: 127.0.0.1:${gateway.port}`, right];
  // For `/half` the status has already been passed on when the connection ends, so the client gets
  // a cut-off body instead of a 502.
  expect(await send(`GET ${target}`, lines)).toMatch(target === "/half" ? /half$/ : /^HTTP\/1.1 502 Bad Gateway\r\n/);
  expect(await send("GET /", lines)).toContain("HTTP/1.1 207");
});

test.each<[string, (connection: net.Socket) => unknown, boolean]>([
  ["ends", (connection) => connection.end(), true],
  ["breaks off", (connection) => connection.resetAndDestroy(), false],
])("an answer without a length ends when its connection %s", async (_case, leave, isWhole) => {
  const request = http.get(`${gateway.origin}/unframed`, { headers: { "x-orvane-ide-capability": capability } });
  const [answer] = (await once(request, "response")) as [http.IncomingMessage];
  await once(answer, "data");
  leave(unframed!);
  // A broken connection makes `once` reject with the error. That is expected here, and `complete`
  // tells the two cases apart.
  await once(answer, "close").catch(() => {});
  expect(answer.complete).toBe(isWhole);
});

test("a taken port is refused, and clients and gateways leave nothing behind when they end", async () => {
  const runtimeDirectory = join(runtimeRoot, "not", "there yet");
  // The failed start has created the missing folders, but must take its own relay folder away
  // again.
  await expect(open(gateway.port, runtimeDirectory)).rejects.toMatchObject({ code: "local_port_in_use" });
  expect(readdirSync(runtimeDirectory)).toEqual([]);
  // Plays the folder of a client that was killed. The next gateway removes it, so one entry
  // remains: its own.
  mkdirSync(join(runtimeDirectory, "orvane-embedded-ide-killed"));

  const lines: string[] = [];
  const other = await open(0, runtimeDirectory, lines);
  expect(readdirSync(runtimeDirectory)).toHaveLength(1);
  const headers = { "x-orvane-ide-capability": capability };
  // Neither the request nor its answer ever ends, so nothing but the client's leaving can close
  // this tunnel.
  const leaver = http.request(`${other.origin}/endless`, { headers, method: "POST" });
  leaver.write("This never ends either.");
  await once(leaver, "response");
  // Sends nothing at all, yet `dispose` must close it, too.
  const silent = net.connect(other.port, "127.0.0.1");
  const socket = new WebSocket(`${other.origin}/socket`, { headers });
  await once(socket, "open");
  lines.length = 0;
  leaver.destroy();
  await vi.waitFor(() => expect(lines).toEqual(["transport disconnected"]));
  const closed = Promise.all([once(socket, "close"), once(silent, "close")]);
  await other.dispose();
  await closed;
  expect(readdirSync(runtimeDirectory)).toEqual([]);
  // The second line comes from the WebSocket's tunnel and may arrive after `dispose` has resolved.
  await vi.waitFor(() => expect(lines).toHaveLength(2));
  // Opening the same port once more proves that it is free.
  await (await open(other.port)).dispose();
});
