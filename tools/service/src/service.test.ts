import { readFileSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { captureException, close, init } from "@sentry/node";
import { ConvexClient } from "convex/browser";
import type { FunctionReference } from "convex/server";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { WebSocket } from "ws";
import { type Service, startService } from "./service.ts";
import type { WebFault } from "./web/web-application.ts";

let service: Service;

beforeAll(async () => {
  service = await startService();
});
afterAll(() => service.close());
beforeEach(() => service.control.events.clear());

test.each<[name: string, fault: WebFault, outcome: string]>([
  ["refuses connections", { kind: "refuse" }, "failed"],
  ["drops the connection", { kind: "drop" }, "failed"],
  ["never answers", { kind: "hang" }, "failed"],
  ["answers late", { kind: "late", ms: 20 }, "200"],
  ["redirects", { kind: "redirect", to: "/" }, "302"],
  ["fails", { kind: "answer", status: 500 }, "500"],
])("the web application %s, then recovers on the same address", async (_name, fault, outcome) => {
  const load = (patienceMs: number) =>
    fetch(`${service.addresses.web}/desktop`, { redirect: "manual", signal: AbortSignal.timeout(patienceMs) }).then(
      ({ status }) => String(status),
      () => "failed",
    );
  await service.control.web.fail(fault);
  expect(await load(fault.kind === "hang" ? 200 : 10_000)).toBe(outcome);
  await service.control.web.recover();
  expect(await load(10_000)).toBe("200");
});

async function post(
  path: string,
  body: object,
  token?: string,
): Promise<{ status: number; body: Record<string, string> }> {
  const response = await fetch(service.addresses.controlPlane + path, {
    method: "POST",
    headers: { "content-type": "application/json", ...(token ? { authorization: `Bearer ${token}` } : {}) },
    body: JSON.stringify(body),
  });
  return { status: response.status, body: (await response.json()) as Record<string, string> };
}

test("a browser sign-in gives tokens, and each refresh token works once", async () => {
  const started = await post("/auth/signin/start", {
    provider: "google",
    redirect_to: "http://127.0.0.1:9/auth/callback",
  });
  const page = await (await fetch(started.body.redirect!)).text();
  const link = /id="continue" href="([^"]+)"/.exec(page)![1]!.replaceAll("&amp;", "&");
  const chosen = await fetch(new URL(link, started.body.redirect), { redirect: "manual" });
  const returned = new URL(chosen.headers.get("location")!);
  expect(returned.href).toMatch(/^http:\/\/127\.0\.0\.1:9\/auth\/callback\?code=/);

  const { verifier } = started.body;
  const finish = { code: returned.searchParams.get("code"), verifier };
  const signedIn = await post("/auth/signin/finish", finish);
  expect(await post("/auth/signin/finish", finish)).toMatchObject({ status: 401 });

  const renewal = { refresh_token: signedIn.body.refresh_token };
  const renewed = await post("/auth/refresh", renewal);
  expect(await post("/auth/refresh", renewal)).toMatchObject({ status: 401, body: { error: "invalid_refresh_token" } });
  expect(await post("/codex/init-relay-token", {}, renewed.body.token)).toMatchObject({ status: 200 });
  expect(await post("/codex/init-relay-token", {}, "forged.token.here")).toMatchObject({ status: 401 });
});

test("the next service knows who was signed in at the last one", async () => {
  const folder = await mkdtemp(join(tmpdir(), "service-"));
  const memoryFile = join(folder, "memory.json");
  const first = await startService({ memoryFile });
  const { refreshToken } = first.control.sessions.start("user_mira");
  await first.close();

  const second = await startService({ memoryFile });
  const beside = await startService({ memoryFile });
  for (const { control } of [second, beside]) expect(control.sessions.renew(refreshToken)).not.toBeNull();
  await Promise.all([second.close(), beside.close()]);
  await rm(folder, { recursive: true });
});

test("a sign-in never sends the browser to a stranger", async () => {
  const started = await post("/auth/signin/start", { redirect_to: "https://elsewhere.example/callback" });
  expect(started).toMatchObject({ status: 400 });
});

test("a machine admits the holder of a grant and carries connections to its ports", async () => {
  Object.assign(process.env, { ORVANE_HOST_ROUTES: service.environment.ORVANE_HOST_ROUTES });
  await import("./route-hosts.ts");
  const backend = new ConvexClient(service.addresses.backend, {
    logger: false,
    webSocketConstructor: WebSocket as unknown as typeof globalThis.WebSocket,
  });
  backend.setAuth(async () => service.control.sessions.start("user_mira").token);
  const connect = () =>
    new WebSocket("wss://32123-sbx-harbor-api.ports.example/ws", {
      ca: readFileSync(service.environment.SSL_CERT_FILE!),
    });

  const socket = connect();
  const send = (frame: object) => socket.send(JSON.stringify(frame));
  const frames = listen(socket);
  await new Promise((resolve) => socket.once("open", resolve));
  send({ type: "control_auth_init", version: 1, capabilities: [] });
  const { type: _, version, ...challenge } = await frames.next();
  const { grant, expectedConfirmation } = await backend.mutation(
    "managedDaemonControlGrants:issueForViewer" as unknown as FunctionReference<"mutation">,
    { ...challenge, requestId: "r1", protocolVersion: version },
  );
  send({ type: "control_auth_grant", version, grant });
  expect(await frames.next()).toMatchObject({ type: "control_ready", authConfirmation: expectedConfirmation });

  send({ type: "tcp_open", requestId: "r2", channelId: "c1", host: "localhost", port: 3000 });
  expect(await frames.next()).toMatchObject({ type: "tcp_open_result", status: "ok" });
  const request = "GET /health HTTP/1.1\r\nhost: localhost\r\nconnection: close\r\n\r\n";
  send({ type: "tcp_data", channelId: "c1", data: Buffer.from(request).toString("base64") });
  const answer = Buffer.from(String((await frames.next()).data), "base64").toString();
  expect(answer).toContain("200 OK");

  // A grant belongs to one challenge.
  const other = connect();
  const otherFrames = listen(other);
  await new Promise((resolve) => other.once("open", resolve));
  other.send(JSON.stringify({ type: "control_auth_init", version: 1, capabilities: [] }));
  await otherFrames.next();
  other.send(JSON.stringify({ type: "control_auth_grant", version, grant }));
  expect(await otherFrames.next()).toMatchObject({ type: "error", code: "forbidden" });

  socket.terminate();
  await backend.close();
});

function listen(socket: WebSocket): { next(): Promise<Record<string, unknown>> } {
  const waiting: ((frame: Record<string, unknown>) => void)[] = [];
  const received: Record<string, unknown>[] = [];
  socket.on("message", (data) => {
    const frame = JSON.parse(String(data)) as Record<string, unknown>;
    const next = waiting.shift();
    if (next) next(frame);
    else received.push(frame);
  });
  return {
    next() {
      const frame = received.shift();
      return frame ? Promise.resolve(frame) : new Promise((resolve) => waiting.push(resolve));
    },
  };
}

test("crash reports of the client library are understood", async () => {
  init({ dsn: service.addresses.crashReportDsn, defaultIntegrations: false });
  captureException(new Error("The anchor dragged"), { tags: { desktop_sentry_source: "test" } });
  const report = await service.control.events.waitFor("crash-report", ({ type }) => type === "event");
  await close();
  expect(report.payload).toMatchObject({
    exception: { values: [{ value: "The anchor dragged" }] },
    tags: { desktop_sentry_source: "test" },
  });
});
