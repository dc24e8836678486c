/** A token that expires within this time is renewed before it is used. */
export const TOKEN_REFRESH_BUFFER_MS = 60_000;

export function shouldRefreshToken(token: string): boolean {
  return expiresBy(token, Date.now() + TOKEN_REFRESH_BUFFER_MS);
}

export function isAccessTokenExpired(token: string): boolean {
  return expiresBy(token, Date.now());
}

/** The token's subject: user id, "|" and session id. It stays the same when the session's token is renewed. */
export function readTokenSubject(token: string): string | null {
  const subject = decodeJwtPayload(token).sub;
  return typeof subject === "string" ? subject : null;
}

/** The user id: the part of the token's subject before the first "|". */
export function readAccessTokenUserId(token: string): string | null {
  return readTokenSubject(token)?.split("|", 1)[0]?.trim() || null;
}

/** A token without an expiry never expires. */
function expiresBy(token: string, time: number): boolean {
  const { exp } = decodeJwtPayload(token);
  return typeof exp === "number" && exp !== 0 && Math.floor(exp * 1000) <= time;
}

/** Doesn't check the signature: that is up to the service. */
function decodeJwtPayload(token: string): { exp?: unknown; sub?: unknown } {
  try {
    return JSON.parse(Buffer.from(token.split(".")[1] ?? "", "base64url").toString()) ?? {};
  } catch {
    return {};
  }
}
