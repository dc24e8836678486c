import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type Service, startService } from "@orvane/service/service";
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from "vitest";
import { resolveManagedCodexAuthHomeDir } from "../managed-codex/managed-codex-paths.ts";
import { shareTestCodex } from "../managed-codex/testing/install-test-codex.ts";
import { createClaudeCredentials, type GlobalClaudeCredentialsRequest } from "./claude/create-claude-credentials.ts";
import { createCodexCredentials, type GlobalCodexCredentialsRequest } from "./codex/create-codex-credentials.ts";
import { followLink, reachProviders } from "./testing/reach-providers.ts";
import { takeChatGptTurn } from "./testing/take-chatgpt-turn.ts";

let service: Service;
const place = { homeDir: mkdtempSync(join(tmpdir(), "agent-auth-")), isPackaged: false };
const authHome = resolveManagedCodexAuthHomeDir(place);
let logs: unknown[][];

beforeAll(async () => {
  await shareTestCodex(place);
  service = await startService();
  await reachProviders(service);
});
afterAll(async () => {
  await service.close();
  rmSync(place.homeDir, { recursive: true, force: true, maxRetries: 5 });
});
beforeEach(() => {
  logs = [];
  for (const level of ["info", "warn"] as const) {
    vi.spyOn(console, level).mockImplementation((...line) => void logs.push(line));
  }
});
afterEach(async () => {
  vi.restoreAllMocks();
  await service.control.providers.recover();
});

const storeCodexAuthCache = vi.fn(async (_authJson: string) => ({ updatedAt: 5 }));
const codexRequest: Omit<GlobalCodexCredentialsRequest, "method"> = {
  apiKey: " sk-practice ",
  askedBy: 1,
  findPlace: async () => place,
  onProgress(event) {
    if (event.type !== "codex_device_code") return;
    void followLink(`${event.verificationUrl}?code=${event.userCode}`, "continue");
  },
  openExternalUrl: async (url) => void followLink(url, "continue"),
  storeCodexAuthCache,
};

test.each(["browser", "device_code", "api_key"] as const)(
  "signs in to Codex by %s, and stores the credentials in the service and here",
  async (method) => {
    await using _turn = method === "browser" ? await takeChatGptTurn() : null;
    const { refreshGlobalCodexCredentials } = createCodexCredentials();
    const credentials = await refreshGlobalCodexCredentials({ ...codexRequest, method });
    expect(credentials).toEqual({ authHomeDir: authHome, method, updatedAt: 5 });

    const authJson = readFileSync(join(authHome, "auth.json"), "utf8");
    expect(storeCodexAuthCache).toHaveBeenLastCalledWith(authJson);
    const { OPENAI_API_KEY, tokens } = JSON.parse(authJson);
    expect(OPENAI_API_KEY ?? tokens.account_id).toBe(method === "api_key" ? "sk-practice" : "chatgpt-user_mira");
    expect(JSON.stringify(logs)).not.toContain(OPENAI_API_KEY ?? tokens.refresh_token);

    expect(statSync(authHome).mode & 0o777).toBe(0o700);
    expect(statSync(join(authHome, "auth.json")).mode & 0o777).toBe(0o600);
    expect(readdirSync(join(authHome, ".."))).toEqual(["auth", "versions"]);
  },
);

test("a device-code sign-in that is only captured, refused or canceled stores nothing", async () => {
  const { cancelGlobalCodexCredentialsRefresh, refreshGlobalCodexCredentials } = createCodexCredentials();
  const before = readFileSync(join(authHome, "auth.json"), "utf8");
  storeCodexAuthCache.mockClear();
  const request = { ...codexRequest, method: "device_code" as const };
  const captured = await refreshGlobalCodexCredentials({ ...request, captureOnly: true });
  expect(JSON.parse(captured.authJson!).tokens.account_id).toBe("chatgpt-user_mira");

  const refused = refreshGlobalCodexCredentials({
    ...request,
    onProgress: (event) =>
      event.type === "codex_device_code" &&
      void followLink(`${event.verificationUrl}?code=${event.userCode}`, "cancel"),
  });
  await expect(refused).rejects.toThrow("ChatGPT sign-in didn’t finish. Try again.");

  const shown = Promise.withResolvers<unknown>();
  const canceled = refreshGlobalCodexCredentials({ ...request, onProgress: shown.resolve });
  canceled.catch(() => {});
  await shown.promise;
  expect(await cancelGlobalCodexCredentialsRefresh()).toBe(true);
  await expect(canceled).rejects.toThrow("Desktop agent authentication canceled.");

  expect(storeCodexAuthCache).not.toHaveBeenCalled();
  expect(readFileSync(join(authHome, "auth.json"), "utf8")).toBe(before);
  expect(readdirSync(join(authHome, ".."))).toEqual(["auth", "versions"]);
});

const TOKEN = {
  access_token: "sk-ant-oat01-secret",
  refresh_token: "sk-ant-ort01-secret",
  expires_in: 3600,
  refresh_token_expires_in: 7200,
  scope: "user:inference",
};

function connectClaude(change: Partial<GlobalClaudeCredentialsRequest> = {}) {
  const claude = createClaudeCredentials();
  const storeClaudeCodeOauthToken = vi.fn(async () => ({ expiresAt: 9, updatedAt: 5 }));
  const outcome = claude.refreshGlobalClaudeCredentials({
    account: null,
    askedBy: 1,
    openExternalUrl: async (url) => void followLink(url, "continue"),
    storeClaudeCodeOauthToken,
    ...change,
  });
  return { outcome, storeClaudeCodeOauthToken };
}

test("a Claude sign-in stores a one-year token, or returns a full login without storing it", async () => {
  const { outcome, storeClaudeCodeOauthToken } = connectClaude();
  expect(await outcome).toEqual({ expiresAt: 9, updatedAt: 5 });
  const identity = {
    accountEmail: "mira@orvane.example",
    accountUuid: expect.any(String),
    organizationUuid: expect.any(String),
  };
  expect(storeClaudeCodeOauthToken).toHaveBeenCalledWith(expect.stringMatching(/^sk-ant-oat01-/), identity);

  const login = connectClaude({ capture: "login" });
  expect(await login.outcome).toMatchObject({
    exchangeIdentity: identity,
    tokenResponse: { refresh_token: expect.any(String), refresh_token_expires_in: 30 * 24 * 3600 },
  });
  expect(login.storeClaudeCodeOauthToken).not.toHaveBeenCalled();
  expect(JSON.stringify(logs)).not.toContain("sk-ant-");
});

test.each<[string, number, unknown, string | null]>([
  ["a token without account details", 200, { ...TOKEN, account: "mira", organization: null }, null],
  ["status 201", 201, TOKEN, "token_exchange_failed"],
  ["a redirect", 302, undefined, "token_exchange_failed"],
  ["a JSON array", 200, [], "token_response_invalid"],
  ["no token", 200, { ...TOKEN, access_token: " " }, "token_response_invalid"],
  ["a lifetime that is a string", 200, { ...TOKEN, expires_in: "3600" }, "token_response_invalid"],
  ["a response that is too long", 200, { ...TOKEN, more: "x".repeat(2_000_000) }, "token_exchange_failed"],
])("signs in to Claude only with a valid token response: %s", async (_case, status, body, code) => {
  await service.control.providers.fail({ kind: "answer", status, body });
  const { outcome } = connectClaude({
    async openExternalUrl(url) {
      const query = new URL(url).searchParams;
      void fetch(`${query.get("redirect_uri")}?code=1&state=${query.get("state")}`);
    },
  });
  if (code) await expect(outcome).rejects.toMatchObject({ code });
  else expect(await outcome).toEqual({ expiresAt: 9, updatedAt: 5 });
});
