import { join } from "node:path";
import { createEncryptedTokenFile, type DesktopAuthStorageEncryption } from "./encrypted-token-file.ts";
import { createPlainTokenFile, type DesktopAuthValues } from "./token-file.ts";

/** The service's tokens and the page's accounts record. Nothing is cached: the file is the one truth. */
export interface DesktopAuthStorage {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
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
    /** Called after each finished set or removal. */
    onWrite?(): void;
  } = {},
): DesktopAuthStorage {
  const { encryption, onWrite } = options;
  const file = encryption ? createEncryptedTokenFile(path, encryption) : createPlainTokenFile(path);
  let lastMutation: Promise<unknown> = Promise.resolve();

  return {
    getItem: async (key) => (await file.read()).get(key) ?? null,
    async setItem(key, value) {
      await update((values) => values.set(key, value));
      onWrite?.();
    },
    async removeItem(key) {
      await update((values) => values.delete(key));
      onWrite?.();
    },
    migrateLegacyFile: () => enqueue(() => file.migrateLegacyFile()),
  };

  /** Writes the file when `change` has changed something. */
  function update(change: (values: DesktopAuthValues) => unknown): Promise<void> {
    return enqueue(async () => {
      const values = await file.read();
      if (change(values)) await file.write(values);
    });
  }

  /** One mutation at a time, so that the page, the sign-in and the service client keep each other's entries. */
  function enqueue(mutation: () => Promise<void>): Promise<void> {
    const result = lastMutation.then(mutation);
    lastMutation = result.catch(() => {});
    return result;
  }
}
