/** A token that expires within this time is renewed before it is used. */
export const TOKEN_REFRESH_BUFFER_MS = 60_000;

export function shouldRefreshToken(token: string): boolean {
  return expiresBy(token, Date.now() + TOKEN_REFRESH_BUFFER_MS);
}

export function isAccessTokenExpired(token: string): boolean {
  return expiresBy(token, Date.now());
}

/** Whom the token is for: user id, "|" and session id. A renewed token of the same session keeps it. */
export function readTokenSubject(token: string): string | null {
  const subject = decodeJwtPayload(token).sub;
  return typeof subject === "string" ? subject : null;
}

/** The user id that leads the subject. */
export function readAccessTokenUserId(token: string): string | null {
  return readTokenSubject(token)?.split("|", 1)[0]?.trim() || null;
}

/** A token without an expiry never expires. */
function expiresBy(token: string, time: number): boolean {
  const { exp } = decodeJwtPayload(token);
  return typeof exp === "number" && exp !== 0 && Math.floor(exp * 1000) <= time;
}

/** Checking the signature is the service's business. */
function decodeJwtPayload(token: string): { exp?: unknown; sub?: unknown } {
  try {
    return JSON.parse(Buffer.from(token.split(".")[1] ?? "", "base64url").toString()) ?? {};
  } catch {
    return {};
  }
}
