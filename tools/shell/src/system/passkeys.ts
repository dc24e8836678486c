/*
 * Stores passkeys as a list in a JSON file, keyed by credential id.
 */
import type { BrowserHost } from "../browser/browser-host.ts";
import type { Protocol } from "../browser/chromium/protocol.ts";
import { createJsonFile } from "./json-file.ts";

/** The passkeys of the person's security key, in a file. */
export function createPasskeys(path: () => string): BrowserHost["passkeys"] {
  const { read, write } = createJsonFile<Protocol.WebAuthn.Credential[]>(path, []);
  const others = (id: string) => read().filter(({ credentialId }) => credentialId !== id);
  return {
    all: read,
    // Replaces an entry with the same id instead of adding a duplicate; the kept passkey moves to
    // the end.
    keep: (passkey) => write([...others(passkey.credentialId), passkey]),
    forget: (id) => write(others(id)),
  };
}
