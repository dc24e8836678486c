/*
 * Encrypts strings with AES-256-GCM under a random key kept in a file. Both directions fetch the
 * key through `key`, which creates the file when it is missing and throws while encryption is set
 * as unavailable. The output holds all that decryption needs besides that key.
 */
import { createCipheriv, createDecipheriv, randomBytes } from "node:crypto";
import { existsSync, mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";
import type { PlatformSafeStorage } from "../../../../apps/desktop/src/platform/system.ts";

export interface SafeStorage {
  safeStorage: PlatformSafeStorage;
  /** With false, plays a system whose key store is locked or missing. */
  setAvailable(available: boolean): void;
}

const FORMAT = "s1";
const IV_LENGTH = 12;
const TAG_LENGTH = 16;

/** Encrypts with a key file, in place of the system's key store. */
export function createSafeStorage(keyPath: string): SafeStorage {
  let available = true;
  const encryptString = (text: string) => {
    // Fresh for each call, because GCM must not use an IV twice with one key.
    const iv = randomBytes(IV_LENGTH);
    const cipher = createCipheriv("aes-256-gcm", key(), iv);
    const data = Buffer.concat([cipher.update(text, "utf8"), cipher.final()]);
    // Layout: marker in bytes 0–1, IV in 2–13, tag in 14–29, then the data. `decryptString` slices
    // at these fixed offsets, so both must change together.
    return Buffer.concat([Buffer.from(FORMAT), iv, cipher.getAuthTag(), data]);
  };
  const decryptString = (encrypted: Buffer) => {
    if (encrypted.toString("latin1", 0, FORMAT.length) !== FORMAT) {
      throw new Error("Error while decrypting the ciphertext provided to safeStorage.decryptString.");
    }
    const [iv, tag, data] = [encrypted.subarray(2, 14), encrypted.subarray(14, 30), encrypted.subarray(30)];
    const decipher = createDecipheriv("aes-256-gcm", key(), iv, { authTagLength: TAG_LENGTH }).setAuthTag(tag);
    // `final` throws when the tag doesn't match, so altered text is never returned.
    return Buffer.concat([decipher.update(data), decipher.final()]).toString("utf8");
  };
  return {
    safeStorage: {
      isEncryptionAvailable: () => available,
      encryptString,
      decryptString,
      encryptStringAsync: async (text) => encryptString(text),
      decryptStringAsync: async (encrypted) => ({ result: decryptString(encrypted) }),
    },
    setAvailable(next) {
      available = next;
    },
  };

  function key(): Buffer {
    if (!available) throw new Error("Encryption is not available.");
    if (!existsSync(keyPath)) {
      mkdirSync(dirname(keyPath), { recursive: true, mode: 0o700 });
      // Without this file, text encrypted earlier can't be decrypted, as a new key is random.
      writeFileSync(keyPath, randomBytes(32), { mode: 0o600 });
    }
    return readFileSync(keyPath);
  }
}
