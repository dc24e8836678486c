import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { COMMAND_MAX_BUFFER_BYTES, formatCommandFailure } from "../../managed-codex/run-command-captured.ts";
import {
  buildManagedCodexDeviceCodeLoginArgs,
  MANAGED_CODEX_LOGIN_TIMEOUT_MS,
} from "../../managed-codex/sign-in-commands.ts";
import { CHATGPT_SIGN_IN_MESSAGES } from "./chatgpt-browser-sign-in-error.ts";
import type { DesktopAgentAuthProgressEvent } from "./desktop-agent-auth-progress-event.ts";
import { LOG_TAG } from "./log-tag.ts";
import { parseManagedCodexDeviceCodePrompt } from "./parse-managed-codex-device-code-prompt.ts";
import { type ManagedCodexCli, runManagedCodex } from "./run-managed-codex.ts";

/** The CLI's message when the settings of the account or of its organisation don't allow sign-in by code. */
const CODES_DISABLED = /device code login is not enabled/i;
const CODES_DISABLED_MESSAGE = "ChatGPT doesn’t let you sign in with a code. Sign in with your browser instead.";

/** Lets the person enter a code on any device, and waits until they have. */
export async function runManagedCodexDeviceCodeLogin(
  cli: ManagedCodexCli,
  onProgress: (event: DesktopAgentAuthProgressEvent) => void,
): Promise<void> {
  let output = "";
  const shownCodes: string[] = [];
  const args = buildManagedCodexDeviceCodeLoginArgs();
  const result = await runManagedCodex(cli, args, {
    onStderrChunk: followLines(),
    onStdoutChunk: followLines(),
    timeoutMs: MANAGED_CODEX_LOGIN_TIMEOUT_MS,
  });
  if (result.code === 0) return;
  // An unused code still works for anyone who reads it. The CLI prints it to standard output, so that isn't logged.
  const stderr = quoteAnswer(result.stderr, shownCodes);
  const error = formatCommandFailure({ ...result, command: cli.entryPath, args, stderr, stdout: "" });
  console.warn(LOG_TAG, { status: "device_login_failed", error });
  if (CODES_DISABLED.test(result.stderr)) throw new Error(CODES_DISABLED_MESSAGE);
  throw new Error(CHATGPT_SIGN_IN_MESSAGES[result.code === null ? "timed_out" : "token_exchange_failed"]);

  /** Reads only whole lines: half a code looks like a whole one. */
  function followLines(): (chunk: Buffer) => Buffer {
    let line = "";
    return (chunk) => {
      if (shownCodes.length > 0 || output.length + line.length >= COMMAND_MAX_BUFFER_BYTES) return chunk;
      line += chunk.toString("utf8");
      const end = line.lastIndexOf("\n") + 1;
      output += line.slice(0, end);
      line = line.slice(end);
      const prompt = end > 0 && parseManagedCodexDeviceCodePrompt(output);
      if (!prompt) return chunk;
      shownCodes.push(prompt.userCode);
      onProgress({ type: "codex_device_code", ...prompt });
      return chunk;
    };
  }
}
