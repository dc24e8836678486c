/*
 * Tests the running service from outside, over HTTP and with curl, and steers it through
 * `service.control`. Most tests share one service that starts before them; the restart test starts
 * its own. The cases cover faults of the web application, sign-in and token renewal, who may reach
 * the ports, and crash reports.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { readdirSync, readlinkSync } from "node:fs";
import { mkdtemp, rm } from "node:fs/promises";
import { createServer, request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { readTcpSockets } from "@orvane/shell/read-tcp-sockets";
import { captureException, close, init } from "@sentry/node";
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test } from "vitest";
import { type Service, startService } from "./service.ts";
import type { WebFault } from "./web/web-application.ts";

const run = promisify(execFile);
let service: Service;

beforeAll(async () => {
  service = await startService();
});
afterAll(() => service.close());
// The tests share one service, so events of an earlier test could otherwise satisfy a later one's
// wait.
beforeEach(() => service.control.events.clear());

test.each<[name: string, fault: WebFault, outcome: string]>([
  ["refuses connections", { kind: "refuse" }, "failed"],
  ["drops the connection", { kind: "drop" }, "failed"],
  ["never answers", { kind: "hang" }, "failed"],
  ["answers late", { kind: "late", ms: 20 }, "200"],
  ["redirects", { kind: "redirect", to: "/" }, "302"],
  ["fails", { kind: "answer", status: 500 }, "500"],
])("the web application %s, then recovers on the same address", async (_name, fault, outcome) => {
  // Reduces each result to one word: the status, or "failed" for a refused, dropped or timed-out
  // request. Redirects aren't followed, so that the 302 itself can be seen.
  const load = (patienceMs: number) =>
    fetch(`${service.addresses.web}/desktop`, { redirect: "manual", signal: AbortSignal.timeout(patienceMs) }).then(
      ({ status }) => String(status),
      () => "failed",
    );
  await service.control.web.fail(fault);
  // A hanging server is given up after 200 ms to keep the test short. The other faults get ten
  // seconds, so that a slow computer doesn't turn a late answer into a failure.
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
  // Follows the first account's link as a browser would, which includes decoding ampersands in the
  // attribute.
  const link = /id="continue" href="([^"]+)"/.exec(page)![1]!.replaceAll("&amp;", "&");
  // The callback address stands in for a client and isn't meant to be opened, so the test reads
  // the `location` header and stops there.
  const chosen = await fetch(new URL(link, started.body.redirect), { redirect: "manual" });
  const returned = new URL(chosen.headers.get("location")!);
  expect(returned.href).toMatch(/^http:\/\/127\.0\.0\.1:9\/auth\/callback\?code=/);

  const { verifier } = started.body;
  const finish = { code: returned.searchParams.get("code"), verifier };
  const signedIn = await post("/auth/signin/finish", finish);
  // The same code and verifier a second time must fail.
  expect(await post("/auth/signin/finish", finish)).toMatchObject({ status: 401 });

  const renewal = { refresh_token: signedIn.body.refresh_token };
  const renewed = await post("/auth/refresh", renewal);
  expect(await post("/auth/refresh", renewal)).toMatchObject({ status: 401, body: { error: "invalid_refresh_token" } });
  // Shows that the renewed token is really accepted, and that the endpoint doesn't accept just any
  // text as a token.
  expect(await post("/codex/init-relay-token", {}, renewed.body.token)).toMatchObject({ status: 200 });
  expect(await post("/codex/init-relay-token", {}, "forged.token.here")).toMatchObject({ status: 401 });
});

test("people stay signed in when the service restarts", async () => {
  const folder = await mkdtemp(join(tmpdir(), "service-"));
  const memoryFile = join(folder, "memory.json");
  const first = await startService({ memoryFile });
  const { refreshToken } = first.control.sessions.start("user_mira");
  await first.close();

  const second = await startService({ memoryFile });
  // Runs at the same time as `second` and from the same file. Both must accept the refresh token,
  // although a single service takes it once: a renewal in one doesn't use it up in the other.
  const beside = await startService({ memoryFile });
  for (const { control } of [second, beside]) expect(control.sessions.renew(refreshToken)).not.toBeNull();
  await Promise.all([second.close(), beside.close()]);
  await rm(folder, { recursive: true });
});

test.each([
  ["a site whose domain resolves to this computer", { host: "site.example" }],
  ["another site's page", { origin: "https://site.example" }],
  ["the page of a project that runs here", { origin: "http://localhost:5173" }],
])("%s is refused", async (_name, headers) => {
  for (const address of [service.addresses.controlPlane, service.addresses.backend]) {
    const [response] = await once(request(address, { method: "POST", headers }).end(), "response");
    expect(response.statusCode).toBe(403);
  }
  // A WebSocket handshake reaches a Node server through its `upgrade` event and not as a normal
  // request, so its refusal needs a check of its own. An accepted handshake would give no
  // `response` event here.
  const handshake = { connection: "upgrade", upgrade: "websocket", ...headers };
  const [response] = await once(
    request(`${service.addresses.backend}/api/1/sync`, { headers: handshake }).end(),
    "response",
  );
  expect(response.statusCode).toBe(403);
});

// Needs Linux for `/proc`, and root because only root may start curl as another user.
test.skipIf(process.platform !== "linux" || process.getuid?.() !== 0)(
  "another user of this computer gets nothing from any port",
  async () => {
    // Lists what this process has open. A socket's link reads like `socket:[12345]`, where the
    // number is its inode. A descriptor may be closed between listing and reading, so a failed
    // read is skipped.
    const files = readdirSync("/proc/self/fd").flatMap((name) => {
      try {
        return readlinkSync(`/proc/self/fd/${name}`);
      } catch {
        return [];
      }
    });
    // Keeps the listening sockets that belong to this process. The port is hexadecimal: `1F90`
    // gives 8080.
    const ports = [...readTcpSockets()]
      .filter(({ inode, isListening }) => isListening && files.includes(`socket:[${inode}]`))
      .map(({ local }) => Number.parseInt(local.split(":")[1]!, 16));
    // Without this, an empty list would let the loop below pass without testing anything.
    expect(ports.length).toBeGreaterThan(10);
    for (const port of ports) {
      // Tries both schemes on each port, as the list doesn't tell which ports use TLS.
      for (const scheme of ["http", "https"]) {
        // Curl starts in `/` because the other user may not be allowed into the current folder. If
        // curl fails, that counts as empty output.
        const args = ["-sk", "--data", "{}", `${scheme}://127.0.0.1:${port}/auth/signin/start`];
        const stdout = await run("curl", args, { cwd: "/", uid: 65_534 }).then(
          (done) => done.stdout,
          () => "",
        );
        expect(stdout).toMatch(/^(Only the user who has started this service can use it\.)?$/);
      }
    }
  },
);

test("a program that listens on the same port of ::1 isn't shown in the client's window", async () => {
  const { port } = new URL(service.addresses.web);
  // Takes the service's port number on the IPv6 loopback address, which is possible while the
  // service itself listens on IPv4.
  const stranger = createServer((_request, response) => response.end("Another page")).listen(Number(port), "::1");
  onTestFinished(() => void stranger.close());
  await once(stranger, "listening");
  // Makes curl resolve `localhost` to `::1`. If the service's web address used that name, curl
  // would get "Another page" instead.
  const asBrowsersDo = ["--silent", "--resolve", `localhost:${port}:[::1]`];
  const { stdout } = await run("curl", [...asBrowsersDo, `${service.addresses.web}/desktop`]);
  expect(stdout).toContain("Orvane");
});

test("a sign-in that would redirect the browser to another site is refused", async () => {
  const started = await post("/auth/signin/start", { redirect_to: "https://elsewhere.example/callback" });
  expect(started).toMatchObject({ status: 400 });
});

test("crash reports of the client library are understood", async () => {
  // Uses the real client library, so the test covers the format that it sends. Without its default
  // integrations, it doesn't add its own error handlers to the test process.
  init({ dsn: service.addresses.crashReportDsn, defaultIntegrations: false });
  captureException(new Error("The anchor dragged"), { tags: { desktop_sentry_source: "test" } });
  // `captureException` returns before the report is sent, so the test has to wait for it. The
  // filter passes over reports of other types.
  const report = await service.control.events.waitFor("crash-report", ({ type }) => type === "event");
  // Sends what is left and switches the library off, so that it doesn't report anything after this
  // test.
  await close();
  expect(report.payload).toMatchObject({
    exception: { values: [{ value: "The anchor dragged" }] },
    tags: { desktop_sentry_source: "test" },
  });
});
