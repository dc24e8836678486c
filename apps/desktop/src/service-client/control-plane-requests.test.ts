import { afterEach, expect, test, vi } from "vitest";
import { createControlPlaneRequests } from "./control-plane-requests.ts";

const fetched: { url: string; init: RequestInit }[] = [];
const logs: unknown[][] = [];
afterEach(() => {
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
  fetched.length = 0;
  logs.length = 0;
});

function begin(status: number, body: string | null) {
  vi.spyOn(console, "info").mockImplementation((...line) => void logs.push(line));
  vi.stubGlobal("fetch", async (url: URL, init: RequestInit) => {
    fetched.push({ url: url.href, init });
    return new Response(body, { status });
  });
  return createControlPlaneRequests({ resolveBaseUrl: () => "https://user:password@api.example/base" });
}

const refused = '{"error":"invalid_refresh_token","message":"Signed out."}';
test.each([
  [200, '{"token":" t2 ","refresh_token":"r2"}', { token: "t2", refreshToken: "r2" }],
  [200, '{"token":"t2","refresh_token":" "}', { token: "t2" }],
  [200, '{"token":" "}', { message: "Control plane refresh failed." }],
  [200, "secret-token", { message: "The control plane's answer is not valid JSON." }],
  [401, refused, { name: "InvalidRefreshTokenError", message: "Signed out.", statusCode: 401 }],
  [400, "client_upgrade_required", { name: "UpgradeRequiredError", source: "control_plane", statusCode: 400 }],
  [500, "oops: r1", { message: "Control plane refresh failed: 500 oops: (left out)" }],
])("reads or refuses a refresh that is answered with %i %s", async (status, body, outcome) => {
  const [result] = await Promise.allSettled([begin(status, body).refreshSession("r1")]);
  expect(result.status === "fulfilled" ? result.value : result.reason).toMatchObject(outcome);
  expect(fetched).toEqual([{ url: "https://api.example/auth/refresh", init: expect.anything() }]);
  expect(fetched[0]?.init.body).toBe('{"refresh_token":"r1"}');
  expect(logs).toEqual([]);
});

test("a request's token is sent to the control plane, and appears in no log or error", async () => {
  const request = { method: "POST", path: "/codex/init-relay-token", token: "secret" };
  expect(await begin(204, null).requestControlPlaneJson(request)).toEqual({});
  const { url, init } = fetched[0]!;
  expect(url).toBe("https://api.example/codex/init-relay-token");
  expect(init).not.toHaveProperty("body");
  const requestId = expect.stringMatching(/^[0-9a-f-]{36}$/);
  expect(init.headers).toEqual({
    authorization: "Bearer secret",
    "x-forgebay-client-version": expect.any(String),
    "x-request-id": requestId,
  });
  const fields = { method: "POST", path: "/codex/init-relay-token", requestId };
  expect(logs).toEqual([
    ["[desktop-service-client]", "control-plane-http-request", fields],
    ["[desktop-service-client]", "control-plane-http-response", { ...fields, status: 204 }],
  ]);

  await begin(200, "{}").requestControlPlaneJson({ ...request, body: { a: 1 } });
  expect(fetched[1]?.init).toMatchObject({ body: '{"a":1}', headers: { "content-type": "application/json" } });
  const failure = "Control plane request failed: 503 busy with (left out)";
  await expect(begin(503, "busy with secret").requestControlPlaneJson(request)).rejects.toThrow(failure);
});
