/*
 * Drives the integration handlers through an opened bridge, calling the page objects as a page
 * would and replacing only the components behind them. The first table checks what arrives at a
 * component or which message refuses the call. The other tests let a component reject, then look
 * at what the page gets back and, for MCP, at what is reported. Mocks on the console are restored
 * after each test, so a silenced warning doesn't leak into the next one.
 */
import { afterEach, expect, test, vi } from "vitest";
import {
  LoopbackOauthError,
  type LoopbackOauthErrorTexts,
} from "../../integrations/loopback-oauth/loopback-oauth-error.ts";
import { McpOAuthCompanionError } from "../../integrations/mcp-oauth/mcp-oauth-companion-error.ts";
import type { DesktopPageObjects } from "../page/create-page-objects.ts";
import { openBridge } from "../testing/open-bridge.ts";
import { reachedBy } from "../testing/reached-by.ts";

type Shell = DesktopPageObjects["desktopShell"];

afterEach(() => vi.restoreAllMocks());

/**
 * The scheme's 8 characters and 8,184 more make 8,192, the longest address accepted; tooLong has
 * 8,193. The spaces around the attempt id show that it is trimmed on the way.
 */
const attempt = { attemptId: " a ", authorizationUrl: `https://${"x".repeat(8_184)}`, flowId: "f" };
const tooLong = { ...attempt, authorizationUrl: `${attempt.authorizationUrl}x` };

test.each<[string, (shell: Shell) => unknown, unknown]>([
  [
    "the longest address",
    (shell) => shell.authorizeAwsIdentityCenterPkce(attempt),
    [["awsIdentityCenter.authorize", { ...attempt, attemptId: "a" }]],
  ],
  [
    "a longer address",
    (shell) => shell.authorizeAwsIdentityCenterPkce(tooLong),
    "Invalid desktop AWS authorization URL.",
  ],
  [
    "a longer address at Google",
    (shell) => shell.authorizeGoogleCloudPkce(tooLong),
    "Invalid desktop Google Cloud authorization URL.",
  ],
  [
    "a listener without a region",
    (shell) => shell.prepareAwsIdentityCenterPkce({} as never),
    "Invalid desktop AWS region.",
  ],
  [
    "an invalid cancellation",
    (shell) => shell.cancelGoogleCloudPkce([] as never),
    "Invalid desktop Google Cloud cancellation request.",
  ],
])("checks what pages send: %s", async (_input, call, outcome) => {
  // An outcome is either the list of component calls with their arguments, or the message with
  // which the call was refused.
  expect(await reachedBy(({ desktopShell }) => call(desktopShell))).toEqual(outcome);
});

test("a flow's own failures are returned as values, others are thrown", async () => {
  const prepare = vi.fn();
  const { desktopShell } = openBridge({ components: { awsIdentityCenter: { prepare } } }).load();
  const texts = { errorName: "AwsError", messages: {} as LoopbackOauthErrorTexts["messages"] };
  // The code of this error class comes back in a resolved value, whereas the plain Error below
  // rejects the same call.
  prepare.mockRejectedValueOnce(new LoopbackOauthError(texts, "listener_unavailable"));
  expect(await desktopShell.prepareAwsIdentityCenterPkce({ region: "eu" })).toEqual({
    ok: false,
    errorCode: "listener_unavailable",
  });
  prepare.mockRejectedValueOnce(new Error("No network."));
  await expect(desktopShell.prepareAwsIdentityCenterPkce({ region: "eu" })).rejects.toThrow("No network.");
});

test("a failed MCP authorization is reported without what the request held; a cancelled one not at all", async () => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  const authorize = vi.fn();
  const captureException = vi.fn();
  const components = { crashReporting: { captureException }, mcpOauth: { authorize } };
  const { desktopShell } = openBridge({ components }).load();
  const request = { agent: "codex", connectionId: "secret-connection" } as const;

  authorize.mockRejectedValueOnce(new McpOAuthCompanionError("canceled"));
  expect(await desktopShell.authorizeMcpOauth(request)).toEqual({ ok: false, errorCode: "canceled" });
  // Has to be checked before the second failure, because both share this mock. It also makes
  // calls[0] below the report of the second failure.
  expect(captureException).not.toHaveBeenCalled();

  // The connection id is put in the error's message on purpose: neither the report's context nor
  // the console may repeat it.
  authorize.mockRejectedValueOnce(new Error("secret-connection is broken"));
  expect(await desktopShell.authorizeMcpOauth(request)).toEqual({ ok: false, errorCode: "unknown" });
  const [error, context] = captureException.mock.calls[0]!;
  expect(error).toMatchObject({ name: "unknown", message: "Desktop MCP authorization failed." });
  expect(context.tags).toMatchObject({ desktop_mcp_agent: "codex", desktop_sentry_source: "desktop_mcp_oauth" });
  expect(JSON.stringify([context, warn.mock.calls])).not.toContain("secret");
});
