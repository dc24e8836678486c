import { createHash, randomBytes } from "node:crypto";

/** Random bytes as base64url without "=", which needs no escaping in addresses. */
export function createRandomText(byteCount: number): string {
  return randomBytes(byteCount).toString("base64url");
}

/** The verifier's hash, sent at the start of a sign-in. Only a client with the verifier can then get the token. */
export function createPkceChallenge(verifier: string): string {
  return createHash("sha256").update(verifier).digest("base64url");
}
