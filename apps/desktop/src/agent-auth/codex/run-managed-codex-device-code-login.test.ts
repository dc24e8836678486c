import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { MANAGED_CODEX_LOGIN_TIMEOUT_MS } from "../../managed-codex/sign-in-commands.ts";
import { parseManagedCodexDeviceCodePrompt } from "./parse-managed-codex-device-code-prompt.ts";
import { runManagedCodexDeviceCodeLogin } from "./run-managed-codex-device-code-login.ts";

const URL_LINE = "Open \x1b[94mhttps://auth.openai.com/codex/device\x1b[0m\n";

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** Signs in with a fake CLI that writes these chunks one by one, then runs the script in `then`. */
function login(chunks: string[], then: string) {
  const folder = mkdtempSync(join(tmpdir(), "device-login-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const entryPath = join(folder, "codex.mjs");
  const write = `for (const chunk of ${JSON.stringify(chunks)}) {
    process.stdout.write(chunk);
    await new Promise((resolve) => setTimeout(resolve, 50));
  }`;
  writeFileSync(entryPath, `${write}\n${then}`);
  const cli = { entryPath, env: process.env, nodeExecutable: process.execPath, plainScriptMode: true };
  const onProgress = vi.fn();
  return {
    onProgress,
    outcome: runManagedCodexDeviceCodeLogin({ ...cli, signal: new AbortController().signal }, onProgress),
  };
}

test("a code that arrives in pieces is shown whole", async () => {
  const { onProgress, outcome } = login([URL_LINE, "  ABCD-1234", "5", "-WXYZ", "\nWaiting"], "");
  await outcome;
  const event = { type: "codex_device_code", verificationUrl: "https://auth.openai.com/codex/device" };
  expect(onProgress.mock.calls).toEqual([[{ ...event, userCode: "ABCD-12345-WXYZ" }]]);
});

test("tells users who may not sign in with a code to use the browser", async () => {
  vi.spyOn(console, "warn").mockImplementation(() => {});
  const refusal = "Error logging in with device code: device code login is not enabled for this Codex server.";
  const { outcome } = login([], `console.error(${JSON.stringify(refusal)}); process.exitCode = 1`);
  await expect(outcome).rejects.toThrow("Sign in with your browser instead.");
});

test.each([
  ["is refused", `console.error("ABCD-12345 was refused"); process.exitCode = 1`, "didn’t finish"],
  ["times out", "setInterval(() => {}, 1000)", "timed out"],
])("a login that %s doesn't reveal its code, which may still work", async (_case, then, message) => {
  const warn = vi.spyOn(console, "warn").mockImplementation(() => {});
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  const { onProgress, outcome } = login([URL_LINE, "ABCD-12345\n"], then);
  const failure = outcome.catch((error: Error) => error);
  await vi.waitFor(() => expect(onProgress).toHaveBeenCalled());
  if (message === "timed out") vi.advanceTimersByTime(MANAGED_CODEX_LOGIN_TIMEOUT_MS);
  const error = await failure;
  expect(error).toEqual(new Error(`ChatGPT sign-in ${message}. Try again.`));
  expect(warn).toHaveBeenCalledOnce();
  expect(JSON.stringify([warn.mock.calls, { ...error }])).not.toContain("ABCD-12345");
});

test.each([
  [
    "https://a.example/x/codex/device/codex/device?next=1 ABCD-1234\n",
    "https://a.example/x/codex/device/codex/device",
    "ABCD-1234",
  ],
  [
    "\x1b]8;;https://a.example/codex/device\x07here\x1b]8;;\x07 http://b.example/codex/device AB12-CD34\n",
    "http://b.example/codex/device",
    "AB12-CD34",
  ],
  [
    '"/home/.auth-tmp-1798735679141-43960571" C:\\\\ABCD-1234\\\\x https://a.example/codex/device EFGH-5678\n',
    "https://a.example/codex/device",
    "EFGH-5678",
  ],
  ["https://a.example/codex/devices ABCD-1234\n", null, null],
  ["https://a.example/codex/device ABCD-1234x abcd-1234 ABC-1234 ABCDE\n", null, null],
])("finds the address and the code only if both are there: %j", (lines, verificationUrl, userCode) => {
  expect(parseManagedCodexDeviceCodePrompt(lines)).toEqual(verificationUrl && { verificationUrl, userCode });
});
