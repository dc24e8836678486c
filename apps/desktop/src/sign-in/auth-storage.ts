import { join } from "node:path";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { createEncryptedTokenFile, type DesktopAuthStorageEncryption } from "./encrypted-token-file.ts";
import { createPlainTokenFile, type DesktopAuthValues } from "./token-file.ts";

/** The service's tokens and the page's accounts record. Nothing is cached: the file is the one truth. */
export interface DesktopAuthStorage {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  /**
   * Sets several entries, or removes those that are null, in one write: a session's tokens belong together. Does nothing
   * and answers false when an entry is not as `expected` any more.
   */
  setItems(entries: Record<string, string | null>, expected?: Record<string, string>): Promise<boolean>;
  /** Encrypts what an older client stored in plain text, where tokens are encrypted. */
  migrateLegacyFile(): Promise<void>;
}

export function resolveDesktopAuthStoragePath(userDataPath: string): string {
  return join(userDataPath, "desktop-auth-storage.json");
}

export function createDesktopAuthStorage(
  path: string,
  options: {
    /** macOS only. */
    encryption?: DesktopAuthStorageEncryption | null;
    /** Called after each finished set or removal, also of a key that wasn't there. */
    onWrite?(): void;
  } = {},
): DesktopAuthStorage {
  const { encryption, onWrite } = options;
  const file = encryption ? createEncryptedTokenFile(path, encryption) : createPlainTokenFile(path);
  // One mutation at a time, so that the page, the sign-in and the service client keep each other's entries.
  const mutations = createTurns();

  return {
    getItem: async (key) => (await file.read()).get(key) ?? null,
    setItem: async (key, value) => void (await setItems({ [key]: value })),
    removeItem: async (key) => void (await setItems({ [key]: null })),
    setItems,
    migrateLegacyFile: () => mutations.take(() => file.migrateLegacyFile()),
  };

  async function setItems(entries: Record<string, string | null>, expected = {}): Promise<boolean> {
    const isAsExpected = await mutations.take(async () => {
      const values = await file.read();
      if (Object.entries(expected).some(([key, value]) => values.get(key) !== value)) return false;
      if (applyEntries(values, entries)) await file.write(values);
      return true;
    });
    if (isAsExpected) onWrite?.();
    return isAsExpected;
  }
}

/** Whether anything was set or removed. */
function applyEntries(values: DesktopAuthValues, entries: Record<string, string | null>): boolean {
  let changed = false;
  for (const [key, value] of Object.entries(entries)) {
    if (value !== null) values.set(key, value);
    else if (!values.delete(key)) continue;
    changed = true;
  }
  return changed;
}
