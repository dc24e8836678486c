import { createHmac, randomBytes } from "node:crypto";
import { isSameSecret } from "@orvane/forgebay-core/is-same-secret";

export interface SignedAddresses {
  /** Path and query of an address that is valid until `expiresAt`, also after a restart with the same key. */
  sign(path: string, query: Record<string, string>, expiresAt: string): string;
  /** The query of an address that was signed here and still holds, or null. */
  read(address: string): URLSearchParams | null;
  /** Makes every address given out so far expire. */
  expire(): void;
}

export function createSignedAddresses(key: string): SignedAddresses {
  const createSignature = (target: string) => createHmac("sha256", key).update(target).digest("hex");
  return {
    sign(path, query, expiresAt) {
      const target = `${path}?${new URLSearchParams({ ...query, expires: expiresAt })}`;
      return `${target}&signature=${createSignature(target)}`;
    },
    read(address) {
      const [, target, signature] = /^(.*)&signature=([0-9a-f]{64})$/.exec(address) ?? [];
      if (!target || !signature) return null;
      if (!isSameSecret(signature, createSignature(target))) return null;
      const { searchParams: query } = new URL(target, "http://localhost");
      return Date.parse(query.get("expires") ?? "") > Date.now() ? query : null;
    },
    expire() {
      key = randomBytes(32).toString("hex");
    },
  };
}
