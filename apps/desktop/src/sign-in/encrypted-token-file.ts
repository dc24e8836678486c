import { rm } from "node:fs/promises";
import { dirname, join } from "node:path";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { readFileIfPresent, writeEvenOnFullDisk } from "@orvane/forgebay-core/private-file";
import type { PlatformSafeStorage } from "../platform/system.ts";
import { createPlainReader, type DesktopAuthValues, parseDesktopAuthValues, type TokenFile } from "./token-file.ts";

/** "unreadable": the stored file can't be opened although encryption works. */
export type DesktopAuthStorageProblemReason = "keychain_unavailable" | "unreadable";

export interface DesktopAuthStorageEncryption {
  safeStorage: Pick<PlatformSafeStorage, "decryptStringAsync" | "encryptStringAsync">;
  /** Settles once the app is ready: encryption can't be used before. */
  whenReady(): Promise<unknown>;
  /** Called at every read or write that meets the problem. */
  onStorageProblem(reason: DesktopAuthStorageProblemReason, error: unknown): void;
}

/** The token file of macOS, encrypted with a key of the login keychain. */
export function createEncryptedTokenFile(legacyPath: string, encryption: DesktopAuthStorageEncryption): TokenFile {
  const { onStorageProblem, safeStorage, whenReady } = encryption;
  const encryptedPath = join(dirname(legacyPath), "desktop-auth-storage.enc");
  const readLegacyFile = createPlainReader(legacyPath);
  let unreadableLogged = false;

  return { read, write, migrateLegacyFile };

  async function read(): Promise<DesktopAuthValues> {
    // Prefers the plain file: every encrypted write removes it, so if it exists, it is newer.
    const legacy = await readLegacyFile();
    if (legacy) return legacy;
    await whenReady();
    const encrypted = await readFileIfPresent(encryptedPath);
    if (!encrypted) return new Map();
    try {
      const { result } = await safeStorage.decryptStringAsync(encrypted);
      return parseDesktopAuthValues(result);
    } catch (error) {
      await reportUnreadable(error);
      return new Map();
    }
  }

  async function write(values: DesktopAuthValues): Promise<void> {
    await whenReady();
    await writeEvenOnFullDisk(encryptedPath, await encrypt(JSON.stringify(Object.fromEntries(values))));
    await rm(legacyPath, { force: true });
    unreadableLogged = false;
  }

  async function migrateLegacyFile(): Promise<void> {
    const legacy = await readLegacyFile();
    if (!legacy) return;
    await write(legacy);
    console.info("[desktop-auth] storage encrypted");
  }

  async function encrypt(text: string): Promise<Buffer> {
    try {
      return await safeStorage.encryptStringAsync(text);
    } catch (error) {
      onStorageProblem("keychain_unavailable", error);
      throw error;
    }
  }

  /** Encrypts a probe to find out whether the file is damaged or the keychain refuses access. */
  async function reportUnreadable(error: unknown): Promise<void> {
    const encryptionWorks = await encrypt("probe").then(
      () => true,
      () => false,
    );
    if (encryptionWorks) onStorageProblem("unreadable", error);
    if (unreadableLogged) return;
    unreadableLogged = true;
    console.error("[desktop-auth] storage could not be read", { error: errorMessage(error) });
  }
}
