/*
 * Tests how scans get access to a model, from choosing the sign-in or the relay to storing a
 * renewed sign-in afterwards. The files are real ones in a temporary folder, and the service is
 * replaced by small stubs. Most checks read `auth.json` or `config.toml` after a call, since these
 * files are what Codex gets to see.
 */
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { buildCodexChatGptAuthJson } from "@orvane/forgebay-core/codex-chatgpt-auth-json";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDesktopLocalScanExecutionPreparer } from "./create-desktop-local-scan-execution-preparer.ts";
import { prepareDesktopLocalScanProxyCodexHome } from "./prepare-desktop-local-scan-proxy-codex-home.ts";
import { storeRenewedCodexAuth } from "./store-renewed-codex-auth.ts";

let homeDir: string;
beforeEach(() => {
  homeDir = mkdtempSync(join(tmpdir(), "scan-execution-"));
});
// The relay's address is stubbed in the environment, which outlives a test unless it is reset.
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(homeDir, { recursive: true, force: true });
});

test("scans use the user's own sign-in if there is one, else a token for the relay", async () => {
  vi.stubEnv("FORGEBAY_REMOTE_RELAY_BASE_URL", "https://relay.example/");
  const codexAuthHome = join(homeDir, "auth");
  const authPath = join(codexAuthHome, "auth.json");
  // The spaces and line breaks around the JSON show that the text is trimmed and then gets a
  // single line break at its end.
  let authJson: string | null = ' {"tokens":{}}\n\n';
  const fetchInitRelayTokenForLocalCodexProxy = vi.fn(async () => "pass");
  const prepare = createDesktopLocalScanExecutionPreparer({
    codexAuthHomeProvider: () => codexAuthHome,
    controlPlaneClient: {
      fetchCodexAuthCache: async () => ({ authJson, hasAuth: authJson !== null, updatedAt: null }),
      fetchInitRelayTokenForLocalCodexProxy,
    },
  });
  expect(await prepare({ accountScope: null })).toEqual({ codexAuthHome, executionPath: "direct", proxyOptions: null });
  expect(readFileSync(authPath, "utf8")).toBe('{"tokens":{}}\n');
  // The mask drops the file type from the mode and leaves the permissions: only the owner may read
  // and write.
  expect(statSync(authPath).mode & 0o777).toBe(0o600);

  // The stub reads this variable at each call, so the same preparer now sees a person who has
  // signed out.
  authJson = null;
  // The address keeps its trailing slash here, because it is only trimmed when the config is
  // built.
  const proxyOptions = { relayBaseUrl: "https://relay.example/", relayToken: "pass" };
  expect(await prepare({ accountScope: null })).toEqual({ codexAuthHome, executionPath: "proxy", proxyOptions });
  expect(existsSync(authPath)).toBe(false);

  // There is still no sign-in, so each round gets as far as the request for a token, which fails
  // with the given message.
  for (const [failure, userMessage] of [
    ["Desktop control plane auth is missing.", "You’re signed out of Orvane. Sign in, then try again."],
    ["[CONVEX Q(a:b)] [Request ID: 1f] Server Error\n  Called by client", /^Orvane’s service couldn’t answer\./],
  ] as const) {
    fetchInitRelayTokenForLocalCodexProxy.mockRejectedValueOnce(new Error(failure));
    await expect(prepare({ accountScope: null })).rejects.toMatchObject({
      userMessage: expect.stringMatching(userMessage),
    });
  }
});

/**
 * Only the middle part of the token carries claims, so the other two can be anything. The time is
 * also part of the refresh token, which makes two sign-ins of one account differ in more than
 * their date.
 */
function signIn(accountId: string, now: number): string {
  const claims = { "https://api.openai.com/auth": { chatgpt_account_id: accountId } };
  const idToken = `x.${Buffer.from(JSON.stringify(claims)).toString("base64url")}.x`;
  return buildCodexChatGptAuthJson({ idToken, accessToken: "a", refreshToken: `${accountId}-${now}`, now });
}

test("scans keep a sign-in that Codex has renewed since the service got it", async () => {
  const authPath = join(homeDir, "auth.json");
  const prepare = async (present: string, stored: string) => {
    writeFileSync(authPath, present);
    await createDesktopLocalScanExecutionPreparer({
      codexAuthHomeProvider: () => homeDir,
      controlPlaneClient: {
        fetchCodexAuthCache: async () => ({ authJson: stored, hasAuth: true, updatedAt: null }),
        fetchInitRelayTokenForLocalCodexProxy: vi.fn(),
      },
    })({ accountScope: null });
    return readFileSync(authPath, "utf8");
  };
  // The third is the latest of all but belongs to another account, so a later date alone must not
  // be enough.
  const [stored, renewed, other] = [signIn("mira", 1), signIn("mira", 2), signIn("ana", 3)];
  expect(await prepare(renewed, stored)).toBe(renewed);
  // Another account, text that isn't JSON, and a file without tokens can't be a later state of the
  // stored sign-in, so the service's one replaces them.
  for (const present of [other, "damaged", '{"OPENAI_API_KEY":"k"}'])
    expect(await prepare(present, stored)).toBe(stored);
  // The other way round, the service has the later state, and the older file gives way to it.
  expect(await prepare(stored, renewed)).toBe(renewed);
});

test("stores a sign-in in the service only if scans have renewed it", async () => {
  writeFileSync(join(homeDir, "auth.json"), signIn("mira", 2));
  const storeCodexAuthCache = vi.fn(async () => ({ updatedAt: 3 }));
  const finish = (authJson: string | null, executionPath: "direct" | "proxy" = "direct") => {
    const fetchCodexAuthCache = async () => ({ authJson, hasAuth: authJson !== null, updatedAt: null });
    const controlPlaneClient = { fetchCodexAuthCache, storeCodexAuthCache };
    return storeRenewedCodexAuth({ codexAuthHome: homeDir, controlPlaneClient, executionPath });
  };
  // The file is from time 2. Nothing is stored if the service has no sign-in, another account's,
  // the same one, or a later one from time 3.
  for (const stored of [null, signIn("ana", 1), signIn("mira", 2), signIn("mira", 3)]) await finish(stored);
  // The file would count as renewed here, but scans through the relay don't use it.
  await finish(signIn("mira", 1), "proxy");
  expect(storeCodexAuthCache).not.toHaveBeenCalled();

  // The first attempt to store fails without failing the call, and the second batch tries again,
  // hence two equal calls below.
  storeCodexAuthCache.mockRejectedValueOnce(new Error("offline"));
  for (let batch = 0; batch < 2; batch += 1) await finish(signIn("mira", 1));
  expect(storeCodexAuthCache.mock.calls).toEqual([[signIn("mira", 2)], [signIn("mira", 2)]]);
});

test("the relay's Codex home trusts no project and hides the token from commands", async () => {
  const proxyOptions = { relayBaseUrl: " https://relay.example// ", relayToken: "pass" };
  const prepare = (repoRoot: string) =>
    prepareDesktopLocalScanProxyCodexHome({ homeDir, isPackaged: true, proxyOptions, repoRoot });
  // Leaves a config for another project and a sign-in behind, which the next call has to clear
  // away.
  const codexHome = await prepare("/before");
  writeFileSync(join(codexHome, "auth.json"), "{}");
  // Quotes and a backslash in the path would break the config's table name if they weren't
  // escaped.
  const repoRoot = '/projects/a "b"\\c';
  expect(await prepare(repoRoot)).toBe(join(homeDir, ".forgebay/codex/proxy"));
  expect(readdirSync(codexHome)).toEqual(["config.toml"]);
  const config = readFileSync(join(codexHome, "config.toml"), "utf8");
  expect(config).toContain('base_url = "https://relay.example/v1"\n');
  expect(config).toContain('[shell_environment_policy]\nexclude = ["FORGEBAY_TOKEN"]\n');
  // Each quote and backslash must be escaped once, and the trust level must be the last line.
  expect(config).toMatch(/\[projects\."\/projects\/a \\"b\\"\\\\c"\]\ntrust_level = "untrusted"\n$/);
  expect(config).not.toContain("/before");
});
