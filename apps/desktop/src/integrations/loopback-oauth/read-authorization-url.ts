import type { LoopbackOauthLaunch } from "./desktop-loopback-oauth-provider.ts";
import { isBoundedOpaqueValue } from "./is-bounded-opaque-value.ts";

const MAX_LOOPBACK_AUTHORIZATION_URL_LENGTH = 8_192;
const MAX_CLIENT_ID_LENGTH = 1_024;

/** 32 bytes in base64url. */
const isKeyText = (value: string) => /^[\w-]{43}$/.test(value);

const PKCE_PARAMS = {
  response_type: (value: string) => value === "code",
  client_id: (value: string) => isBoundedOpaqueValue(value, MAX_CLIENT_ID_LENGTH),
  state: isKeyText,
  code_challenge: isKeyText,
  code_challenge_method: (value: string) => value === "S256",
};

/** Accepts the provider's own page with the parameters of this sign-in, each once, and no others. */
export function readAuthorizationUrl(
  text: string,
  page: string,
  ownParams: Record<string, (value: string) => boolean>,
): LoopbackOauthLaunch | null {
  const trimmed = text.trim();
  const url = trimmed.length <= MAX_LOOPBACK_AUTHORIZATION_URL_LENGTH ? URL.parse(trimmed) : null;
  if (!url || url.origin + url.pathname !== page || url.username || url.password || url.hash) return null;
  const query = url.searchParams;
  const params = Object.entries({ ...PKCE_PARAMS, ...ownParams });
  const isSound =
    query.size === params.length && params.every(([name, isRight]) => query.has(name) && isRight(query.get(name)!));
  return isSound ? { authorizationUrl: url.href, state: query.get("state")! } : null;
}
