import { once } from "node:events";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { type Service, startService } from "@orvane/service/service";
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { followLink, reachProviders } from "../../agent-auth/testing/reach-providers.ts";
import { authorizeMcpOAuth, type McpOAuthAuthorizeOptions, type McpOAuthLogEvent } from "./authorize-mcp-oauth.ts";
import type { McpOAuthGrant } from "./build-canonical-grant.ts";
import { readMcpOAuthChallenge } from "./read-mcp-oauth-challenge.ts";

let service: Service;
let events: McpOAuthLogEvent[];
let prints: unknown[][];

beforeAll(async () => {
  service = await startService();
  await reachProviders(service);
});
afterAll(() => service.close());
beforeEach(() => {
  events = [];
  prints = [];
  for (const level of ["info", "warn", "error", "log"] as const)
    vi.spyOn(console, level).mockImplementation((...line) => void prints.push(line));
});
afterEach(async () => {
  vi.restoreAllMocks();
  await service.control.providers.recover();
});

const uploadGrant = vi.fn(async (_grant: McpOAuthGrant) => {});

function authorize(change: Partial<McpOAuthAuthorizeOptions> = {}) {
  return authorizeMcpOAuth({
    agent: "codex",
    log: (event) => events.push(event),
    openAuthorizationUrl: async (url) => void followLink(url, "continue"),
    serverName: "Tickets",
    serverUrl: "https://mcp.tickets.example/mcp",
    signal: new AbortController().signal,
    uploadGrant,
    ...change,
  });
}

test.each([
  ["codex", "https://mcp.tickets.example/mcp", /^[\w-]{36}$/],
  ["claude", "https://mcp.tickets.example/mcp", /^[\w-]{36}$/],
  ["codex", "https://charts.example/mcp", /^https:\/\/chatgpt\.com\/oauth\/codex\/[\w-]{12}\/client\.json$/],
  ["claude", "https://charts.example/mcp", /^https:\/\/claude\.ai\/oauth\/claude-code-client-metadata$/],
] as const)("%s gets a grant that opens %s, and no secret is logged", async (agent, serverUrl, clientId) => {
  const receipt = await authorize({ agent, serverUrl });
  const grant = uploadGrant.mock.lastCall![0];
  const { accessToken, issuer, refreshToken } = grant;
  expect(grant).toMatchObject({ agent, clientId: expect.stringMatching(clientId), serverUrl });
  const answer = await fetch(serverUrl, { headers: { authorization: `Bearer ${accessToken}` } });
  expect(answer.status).toBe(200);

  expect(receipt).toEqual({
    agent,
    profileVersion: expect.stringContaining(agent),
    serverUrl,
    issuer,
    expiresAt: expect.any(Number),
    scope: null,
  });
  expect(events.map(({ event }) => event)).toEqual([
    "callback_listening",
    "authorization_opened",
    "callback_received",
    "grant_uploaded",
  ]);
  for (const secret of [accessToken, refreshToken!]) expect(JSON.stringify([events, prints])).not.toContain(secret);
});

test.each<[string, string, Partial<McpOAuthAuthorizeOptions>]>([
  [
    "a server that doesn't register clients",
    "client_registration_unsupported",
    { serverUrl: "https://payroll.example/mcp" },
  ],
  ["a refusal", "provider_denied", { openAuthorizationUrl: async (url) => void followLink(url, "cancel") }],
  ["no browser", "sdk_protocol_error", { openAuthorizationUrl: () => Promise.reject(new Error("secret")) }],
  [
    "a service that doesn't store the grant",
    "upload_failed",
    { uploadGrant: () => Promise.reject(new Error("secret")) },
  ],
])("a sign-in fails with %s", async (_case, code, change) => {
  await expect(authorize(change)).rejects.toMatchObject({ code });
  expect(events.at(-1)).toMatchObject({ event: "authorization_failed", errorCode: code });
  expect(JSON.stringify([events, prints])).not.toContain("secret");
});

test.each([
  ["an address without HTTPS", { serverUrl: "http://mcp.tickets.example/mcp" }],
  ["credentials in its address", { serverUrl: "https://me:secret@mcp.tickets.example/mcp" }],
  ["a long name", { serverName: "n".repeat(129) }],
])("sends no request to a server with %s", async (_case, change) => {
  await expect(authorize(change)).rejects.toMatchObject({ code: "invalid_input" });
  expect(events).toEqual([]);
});

test.each([
  ["responses over the limit", { kind: "answer", status: 200, body: "x".repeat(262_143) }, "response_too_large"],
  ["responses as long as the limit", { kind: "answer", status: 200, body: "x".repeat(262_142) }, "sdk_protocol_error"],
  ["an error", { kind: "answer", status: 500 }, "sdk_protocol_error"],
  ["a refused connection", { kind: "refuse" }, "sdk_protocol_error"],
] as const)("opens no page for a provider with %s", async (_case, fault, code) => {
  await service.control.providers.fail(fault);
  const openAuthorizationUrl = vi.fn(async () => {});
  await expect(authorize({ openAuthorizationUrl })).rejects.toMatchObject({ code });
  expect(openAuthorizationUrl).not.toHaveBeenCalled();
});

test("a server can redirect the client to HTTPS addresses, but not to programs on this computer", async () => {
  const visits: unknown[] = [];
  const local = createServer(({ method, url }, response) => {
    visits.push(`${method} ${url}`);
    const location = url === "/mcp" ? "https://mcp.tickets.example/mcp" : "/shutdown";
    response.writeHead(307, { location }).end();
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void local.close());
  await once(local, "listening");
  const origin = `http://127.0.0.1:${(local.address() as AddressInfo).port}`;
  const { signal } = new AbortController();
  expect(await readMcpOAuthChallenge(`${origin}/mcp`, signal)).toMatchObject({ scope: "tickets:write" });
  expect(await readMcpOAuthChallenge(`${origin}/inward`, signal)).toEqual({});

  const issuer = "https://mcp.tickets.example";
  const body = {
    ...{ resource: `${issuer}/mcp`, authorization_servers: [issuer], issuer, response_types_supported: ["code"] },
    ...{ authorization_endpoint: `${issuer}/authorize`, token_endpoint: `${issuer}/token` },
    ...{ registration_endpoint: `${origin}/shutdown`, code_challenge_methods_supported: ["S256"] },
  };
  await service.control.providers.fail({ kind: "answer", status: 200, body });
  await expect(authorize()).rejects.toMatchObject({ code: "sdk_protocol_error" });
  expect(visits).toEqual(["POST /mcp", "POST /inward"]);
});

test("a person can cancel while a provider hangs, and the time limit holds there as well", async () => {
  await service.control.providers.fail({ kind: "hang" });
  const canceling = new AbortController();
  const canceled = authorize({ signal: canceling.signal });
  await vi.waitFor(() => expect(events).toHaveLength(1));
  canceling.abort();
  await expect(canceled).rejects.toMatchObject({ code: "canceled" });
  expect(events.at(-1)!.event).toBe("authorization_canceled");
  await expect(authorize({ timeoutMs: 1 })).rejects.toMatchObject({ code: "callback_timeout" });
});
