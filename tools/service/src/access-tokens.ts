/*
 * Issues and checks signed tokens without storing them: whoever holds the same key can verify a
 * token from its text alone. The issuing side signs the encoded header and claims; the checking
 * side recomputes that signature, then looks at the expiry.
 */
import { createHmac, randomBytes } from "node:crypto";
import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";

export interface AccessTokenClaims {
  /** User id, "|", session id. */
  sub: string;
  iat: number;
  exp: number;
  name?: string;
  email?: string;
}

export interface AccessTokens {
  issue(subject: string, lifetimeMs: number, profile?: Pick<AccessTokenClaims, "email" | "name">): string;
  /** The claims of a token that was issued here and has not expired, or null. */
  verify(token: string): AccessTokenClaims | null;
}

/** JSON Web Tokens, signed with the key. */
export function createAccessTokens(key: string): AccessTokens {
  const header = encode({ alg: "HS256", typ: "JWT" });
  const sign = (text: string) => createHmac("sha256", key).update(text).digest("base64url");

  return {
    issue(subject, lifetimeMs, { email, name } = {}) {
      const iat = Math.floor(Date.now() / 1000);
      const claims = {
        sub: subject,
        name,
        email,
        iat,
        exp: Math.floor((Date.now() + lifetimeMs) / 1000),
        jti: randomBytes(6).toString("hex"),
      };
      const body = `${header}.${encode(claims)}`;
      return `${body}.${sign(body)}`;
    },
    verify(token) {
      const [head, payload, signature] = token.split(".");
      if (!payload || !signature) return null;
      if (!isSameSecret(signature, sign(`${head}.${payload}`))) return null;
      // Parsed only after the signature has matched, so this text was signed with the key.
      const claims = JSON.parse(Buffer.from(payload, "base64url").toString()) as AccessTokenClaims;
      // The expiry is in whole seconds, rounded down: for a token issued at 10.8 s for 1,500 ms it
      // is 12, so the token ends 0.3 s early.
      return claims.exp * 1000 > Date.now() ? claims : null;
    },
  };
}

function encode(value: unknown): string {
  return Buffer.from(JSON.stringify(value)).toString("base64url");
}
