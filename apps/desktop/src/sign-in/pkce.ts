import { createHash, randomBytes } from "node:crypto";

/** Base64url without "=", as addresses carry it. */
export function createRandomText(byteCount: number): string {
  return randomBytes(byteCount).toString("base64url");
}

/** Only who has the verifier can turn the sign-in's code into a token. */
export function createPkceChallenge(verifier: string): string {
  return createHash("sha256").update(verifier).digest("base64url");
}
