import { quoteAnswer } from "@orvane/forgebay-core/quote-answer";
import { readText } from "@orvane/forgebay-core/read-value";
import { formatCommandFailure } from "../../managed-codex/run-command-captured.ts";
import {
  buildManagedCodexApiKeyLoginArgs,
  MANAGED_CODEX_LOGIN_TIMEOUT_MS,
} from "../../managed-codex/sign-in-commands.ts";
import { type ManagedCodexCli, runManagedCodex } from "./run-managed-codex.ts";

/** Passes the key through standard input, since everybody on the computer can read a program's arguments. */
export async function runManagedCodexApiKeyLogin(cli: ManagedCodexCli, apiKey: unknown): Promise<void> {
  const key = readText(apiKey);
  if (!key) throw new Error("Codex API key is required.");
  const args = buildManagedCodexApiKeyLoginArgs();
  const result = await runManagedCodex(cli, args, {
    stdinText: `${key}\n`,
    timeoutMs: MANAGED_CODEX_LOGIN_TIMEOUT_MS,
  });
  if (result.code === 0) return;
  const [stderr, stdout] = [quoteAnswer(result.stderr, [key]), quoteAnswer(result.stdout, [key])];
  throw new Error(formatCommandFailure({ ...result, command: cli.entryPath, args, stderr, stdout }));
}
