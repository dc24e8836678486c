import { hash, timingSafeEqual } from "node:crypto";

/** Compares in constant time, so that nobody can find out a secret piece by piece. */
export function isSameSecret(given: string, wanted: string): boolean {
  const digest = (text: string) => hash("sha256", text, "buffer");
  return timingSafeEqual(digest(given), digest(wanted));
}
