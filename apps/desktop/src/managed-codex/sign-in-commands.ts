import { type ManagedCodexPlace, resolveManagedCodexAuthHomeDir } from "./managed-codex-paths.ts";

/** Limit for each command that signs in. */
export const MANAGED_CODEX_LOGIN_TIMEOUT_MS = 10 * 60_000;

/** The credentials stay a file in `CODEX_HOME`, never in the system's keychain. */
const KEEP_IN_FILE = ["-c", "cli_auth_credentials_store=file"];

export function buildManagedCodexStatusArgs(): string[] {
  return [...KEEP_IN_FILE, "login", "status"];
}

export function buildManagedCodexDeviceCodeLoginArgs(): string[] {
  return [...KEEP_IN_FILE, "login", "--device-auth"];
}

/** Reads the key from standard input. */
export function buildManagedCodexApiKeyLoginArgs(): string[] {
  return [...KEEP_IN_FILE, "login", "--with-api-key"];
}

export function buildManagedCodexAuthEnv({
  codexAuthHomeDir,
  ...place
}: ManagedCodexPlace & { codexAuthHomeDir?: string | null }): NodeJS.ProcessEnv {
  return { ...process.env, CODEX_HOME: codexAuthHomeDir?.trim() || resolveManagedCodexAuthHomeDir(place) };
}
