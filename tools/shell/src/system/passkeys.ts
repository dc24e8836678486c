import { readFileSync, writeFileSync } from "node:fs";
import type { BrowserHost } from "../browser/browser.ts";
import type { Protocol } from "../browser/chromium/protocol.ts";

/** The passkeys of the person's security key, in a file. */
export function createPasskeys(path: () => string): BrowserHost["passkeys"] {
  const read = (): Protocol.WebAuthn.Credential[] => {
    try {
      return JSON.parse(readFileSync(path(), "utf8"));
    } catch {
      return [];
    }
  };
  const write = (passkeys: Protocol.WebAuthn.Credential[]) =>
    writeFileSync(path(), JSON.stringify(passkeys), { mode: 0o600 });
  const others = (id: string) => read().filter(({ credentialId }) => credentialId !== id);
  return {
    all: read,
    keep: (passkey) => write([...others(passkey.credentialId), passkey]),
    forget: (id) => write(others(id)),
  };
}
