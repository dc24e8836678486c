import { buildSettings } from "./build-settings.ts";
import { resolveForgebayProfile } from "./state-directory.ts";

export const DEFAULT_RELAY_BASE_URL = buildSettings.relayBaseUrl;
export const DEV_DEFAULT_RELAY_BASE_URL = "http://127.0.0.1:8787";

export interface RelayConfig {
  relayBaseUrl?: unknown;
  remoteRelayBaseUrl?: unknown;
}

interface Circumstances {
  env?: NodeJS.ProcessEnv;
  profile?: string | null;
}

/** The relay that is set, else the default one: in development, that is a program on this computer. */
export function resolveRelayBaseUrl(
  config: RelayConfig | null,
  { env = process.env, profile = resolveForgebayProfile() }: Circumstances = {},
): string {
  return (
    normalizeOptionalUrl(env.FORGEBAY_RELAY_BASE_URL) ||
    normalizeOptionalUrl(config?.relayBaseUrl) ||
    (profile === "dev" ? DEV_DEFAULT_RELAY_BASE_URL : DEFAULT_RELAY_BASE_URL)
  );
}

/** Like `resolveRelayBaseUrl`, but gives no address of this computer unless one is set as the remote relay. */
export function resolveRemoteRelayBaseUrl(config: RelayConfig | null, circumstances: Circumstances = {}): string {
  const { env = process.env } = circumstances;
  const chosen =
    normalizeOptionalUrl(env.FORGEBAY_REMOTE_RELAY_BASE_URL) || normalizeOptionalUrl(config?.remoteRelayBaseUrl);
  if (chosen) return chosen;
  const shared = [normalizeOptionalUrl(config?.relayBaseUrl), resolveRelayBaseUrl(config, circumstances)];
  return shared.find((url) => url && !isLoopbackUrl(url)) || DEFAULT_RELAY_BASE_URL;
}

function normalizeOptionalUrl(value: unknown): string {
  if (typeof value !== "string") return "";
  const text = value.trim();
  const quoted = /^(["'])(.*)\1$/s.exec(text);
  return quoted ? quoted[2]!.trim() : text;
}

function isLoopbackUrl(value: string): boolean {
  return ["localhost", "127.0.0.1", "[::1]"].includes(URL.parse(value)?.hostname ?? "");
}
