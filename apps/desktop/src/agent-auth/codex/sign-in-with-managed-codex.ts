import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { ensurePrivateFolder } from "@orvane/forgebay-core/private-file";
import { resolveManagedCodexNodeCommandOptions } from "../../managed-codex/build-managed-codex-command.ts";
import { ensureManagedCodexLauncher } from "../../managed-codex/ensure-managed-codex-launcher.ts";
import { resolveManagedCodexAuthHomeDir } from "../../managed-codex/managed-codex-paths.ts";
import { buildManagedCodexAuthEnv } from "../../managed-codex/sign-in-commands.ts";
import { throwIfDesktopAgentAuthCanceled } from "../../sign-in/desktop-agent-auth-cancellation.ts";
import { assertManagedCodexAuthJsonHasCredentialCarrier } from "./assert-managed-codex-auth-json-has-credential-carrier.ts";
import { CODEX_AUTH_FILE, prepareFreshManagedCodexAuthHome } from "./codex-auth-home.ts";
import type { CodexCredentialsRequest, CodexSignInRun } from "./codex-credentials-request.ts";
import { readManagedCodexLoginStatus } from "./read-managed-codex-login-status.ts";
import type { ManagedCodexCli } from "./run-managed-codex.ts";
import { runManagedCodexApiKeyLogin } from "./run-managed-codex-api-key-login.ts";
import { runManagedCodexDeviceCodeLogin } from "./run-managed-codex-device-code-login.ts";

/** Signs in with the Codex CLI, in a temporary `CODEX_HOME` that replaces the account's own only after a success. */
export async function signInWithManagedCodex(request: CodexCredentialsRequest, run: CodexSignInRun) {
  const { captureOnly, place, storeCodexAuthCache } = request;
  const { signal } = run;
  const runtime = resolveManagedCodexNodeCommandOptions(place);
  const entryPath = await ensureManagedCodexLauncher({ ...place, signal });
  const authHomeDir = await ensurePrivateFolder(resolveManagedCodexAuthHomeDir(place));
  const useHome = (codexAuthHomeDir: string): ManagedCodexCli => {
    return { ...runtime, entryPath, env: buildManagedCodexAuthEnv({ ...place, codexAuthHomeDir }), signal };
  };
  const { state: initialStatus } = await readManagedCodexLoginStatus(useHome(authHomeDir));
  throwIfDesktopAgentAuthCanceled(signal);

  const fresh = await prepareFreshManagedCodexAuthHome(authHomeDir);
  let authJson: string;
  try {
    authJson = await login(request, run, useHome(fresh.authHomeDir));
    throwIfDesktopAgentAuthCanceled(signal);
    if (!captureOnly) {
      run.onStoring();
      await fresh.commit();
    }
  } finally {
    await fresh.rollback();
  }
  const updatedAt = captureOnly ? null : (await storeCodexAuthCache(authJson)).updatedAt;
  return {
    authJson,
    updatedAt,
    localStatus: "healthy",
    refreshedLocalAuth: true,
    initialStatus,
    authJsonPath: join(authHomeDir, CODEX_AUTH_FILE),
  };
}

async function login(
  { apiKey, method }: CodexCredentialsRequest,
  { onProgress }: CodexSignInRun,
  cli: ManagedCodexCli,
): Promise<string> {
  if (method === "device_code") await runManagedCodexDeviceCodeLogin(cli, onProgress);
  else await runManagedCodexApiKeyLogin(cli, apiKey);
  const { detail, state } = await readManagedCodexLoginStatus(cli);
  if (state !== "healthy") throw new Error(detail);
  const authJson = await readFile(join(cli.env.CODEX_HOME!, CODEX_AUTH_FILE), "utf8");
  assertManagedCodexAuthJsonHasCredentialCarrier(authJson);
  return authJson;
}
