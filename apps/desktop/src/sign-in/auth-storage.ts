import { join } from "node:path";
import { createTurns } from "@orvane/forgebay-core/create-turns";
import { errorMessage } from "@orvane/forgebay-core/describe-error";
import { createEncryptedTokenFile, type DesktopAuthStorageEncryption } from "./encrypted-token-file.ts";
import { createPlainTokenFile, type DesktopAuthValues } from "./token-file.ts";

const RETRY_MS = 1_000;

/**
 * The service's tokens and the page's accounts record. Always read from the file; memory only has unwritten changes.
 */
export interface DesktopAuthStorage {
  getItem(key: string): Promise<string | null>;
  setItem(key: string, value: string): Promise<void>;
  removeItem(key: string): Promise<void>;
  /**
   * Sets several entries, or removes those that are null, in one write: a session's tokens belong together. Does
   * nothing and returns false when an entry is not as `expected` any more.
   */
  setItems(entries: Record<string, string | null>, expected?: Record<string, string>): Promise<boolean>;
  /** On systems where tokens are encrypted, encrypts what an older client stored in plain text. */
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
  // One mutation at a time, so that the page, the sign-in and the service client don't undo each other's changes.
  const mutations = createTurns();
  /** Changes that aren't in the file yet. They apply already: a full disk must not end sessions or undo a sign-out. */
  const unstored = new Map<string, string | null>();
  let retries: NodeJS.Timeout | undefined;

  return {
    getItem: async (key) => (await read()).get(key) ?? null,
    setItem: async (key, value) => void (await setItems({ [key]: value })),
    removeItem: async (key) => void (await setItems({ [key]: null })),
    setItems,
    migrateLegacyFile: () => mutations.take(() => file.migrateLegacyFile()),
  };

  async function setItems(entries: Record<string, string | null>, expected = {}): Promise<boolean> {
    const isAsExpected = await mutations.take(async () => {
      const values = await read();
      if (Object.entries(expected).some(([key, value]) => values.get(key) !== value)) return false;
      const changes = Object.entries(entries);
      if (applyChanges(values, changes)) await write(values, changes);
      return true;
    });
    if (isAsExpected) onWrite?.();
    return isAsExpected;
  }

  async function read(): Promise<DesktopAuthValues> {
    // Copied before the file is read, since a write that succeeds meanwhile clears them.
    const changes = [...unstored];
    const values = await file.read();
    applyChanges(values, changes);
    return values;
  }

  async function write(values: DesktopAuthValues, changes: Iterable<Change>): Promise<void> {
    try {
      await file.write(values);
      unstored.clear();
      clearInterval(retries);
      retries = undefined;
    } catch (error) {
      for (const [key, value] of changes) unstored.set(key, value);
      if (retries) return;
      console.error("[desktop-auth] storage could not be written", { error: errorMessage(error) });
      retries = setInterval(() => void mutations.take(store).catch(() => {}), RETRY_MS).unref();
    }
  }

  async function store(): Promise<void> {
    if (unstored.size > 0) await write(await read(), []);
  }
}

type Change = [key: string, value: string | null];

/** Applies the changes to `values`. Returns whether anything was set or removed. */
function applyChanges(values: DesktopAuthValues, changes: Iterable<Change>): boolean {
  let changed = false;
  for (const [key, value] of changes) {
    if (value !== null) values.set(key, value);
    else if (!values.delete(key)) continue;
    changed = true;
  }
  return changed;
}
