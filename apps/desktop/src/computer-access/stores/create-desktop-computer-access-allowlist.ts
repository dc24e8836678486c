/*
 * Keeps standing permissions and one paired phone in a single file, which is encrypted if the
 * caller supplies encryption. Lookups read the lists through the held file and filter them by user
 * and end time. Edits go through `change`, which lays the edited fields over the current lists.
 * Expired entries are ignored at lookup, but can stay stored until a later confirmation drops
 * them.
 */
import { join } from "node:path";
import { readFileIfPresent, writeEvenOnFullDisk } from "@orvane/forgebay-core/private-file";
import type { PlatformSafeStorage } from "../../platform/system.ts";
import { logLine } from "../log-line.ts";
import {
  type AlwaysAllowEntry,
  type ComputerAccessLists,
  EMPTY_LISTS,
  parseComputerAccessLists,
  type UserAlwaysAllowKey,
} from "./computer-access-lists.ts";
import { createHeldFile } from "./create-held-file.ts";

export interface AllowlistDeps {
  userDataPath: string;
  /** When null, the file is plain text. */
  encryption: AllowlistEncryption | null;
  log(message: string): void;
}

export interface AllowlistEncryption {
  safeStorage: Pick<PlatformSafeStorage, "decryptStringAsync" | "encryptStringAsync">;
  whenReady(): Promise<unknown>;
}

interface HeldLists extends ComputerAccessLists {
  /** The file couldn't be read, and nothing has replaced it yet. */
  wasReset: boolean;
}

export type DesktopComputerAccessAllowlist = ReturnType<typeof createDesktopComputerAccessAllowlist>;

/**
 * Stores what the person has allowed in advance. Only permissions given at this computer count, whatever the service
 * says. A file that can't be read counts as empty, so that the person is asked again.
 */
export function createDesktopComputerAccessAllowlist({ encryption, log, userDataPath }: AllowlistDeps) {
  const path = join(userDataPath, "computer-access-allowlist.enc");
  const file = createHeldFile<HeldLists>({
    async read() {
      const content = await readFileIfPresent(path);
      // Covers a missing file alone. An empty Buffer is truthy, so without encryption an empty
      // file reaches `JSON.parse`, which throws, and it counts as reset.
      if (!content) return { ...EMPTY_LISTS, wasReset: false };
      try {
        // Single damaged entries are dropped by the parser without an error. Reaching the catch
        // takes a failure of the whole file: decryption, JSON syntax or the version.
        return { ...parseComputerAccessLists(await decode(content)), wasReset: false };
      } catch (error) {
        log(logLine("desktop_computer_access_allowlist_unreadable", { error }));
        return { ...EMPTY_LISTS, wasReset: true };
      }
    },
    // `wasReset` describes this session's read, so it is taken out before the lists are saved.
    write: async ({ wasReset: _, ...lists }) => writeEvenOnFullDisk(path, await encode(JSON.stringify(lists))),
  });
  // An edit returns just the fields it changes. `wasReset` comes last and turns false, because the
  // new content replaces the unreadable file.
  const change = async (edit: (lists: ComputerAccessLists) => Partial<ComputerAccessLists>): Promise<void> =>
    void (await file.change((lists) => ({ ...lists, ...edit(lists), wasReset: false })));

  return {
    // The lists are narrowed to this user, but `wasReset` concerns the whole file and is the same
    // for everyone.
    async listForUser(userId: string, now: number) {
      const { alwaysAllow, phoneApproval, wasReset } = await file.get();
      return {
        alwaysAllow: alwaysAllow.filter((entry) => entry.userId === userId && isLive(entry, now)),
        phonePairingId: phoneApproval?.userId === userId ? phoneApproval.pairingId : null,
        wasReset,
      };
    },

    async findAlwaysAllow({ now, ...key }: UserAlwaysAllowKey & { now: number }): Promise<AlwaysAllowEntry | null> {
      const { alwaysAllow } = await file.get();
      return alwaysAllow.find((entry) => isOf(entry, key) && isLive(entry, now)) ?? null;
    },

    confirmAlwaysAllow: ({ now, ...entry }: Omit<AlwaysAllowEntry, "confirmedAt"> & { now: number }) =>
      change(({ alwaysAllow }) => {
        const { endsAt, id, name, scope, templateBox, userId } = entry;
        // Drops the old entry for the same key, so confirming again replaces it instead of adding
        // a duplicate. Expired entries of all users go too: at `now` 1000, one ending at 900 is
        // dropped, while one ending at 1500 or never is kept.
        const others = alwaysAllow.filter((other) => !isOf(other, entry) && isLive(other, now));
        return { alwaysAllow: [...others, { userId, scope, id, name, templateBox, confirmedAt: now, endsAt }] };
      }),

    removeAlwaysAllow: (key: UserAlwaysAllowKey) =>
      change(({ alwaysAllow }) => ({ alwaysAllow: alwaysAllow.filter((entry) => !isOf(entry, key)) })),

    async pairedPhoneFor(userId: string): Promise<string | null> {
      const { phoneApproval } = await file.get();
      return phoneApproval?.userId === userId ? phoneApproval.pairingId : null;
    },

    // There is one slot for the whole file, so pairing a phone for one user replaces the pairing
    // of another.
    setPairedPhone: ({ now, pairingId, userId }: { userId: string; pairingId: string; now: number }) =>
      change(() => ({ phoneApproval: { userId, pairingId, enabledAt: now } })),

    clearPairedPhone: () => change(() => ({ phoneApproval: null })),
    // `EMPTY_LISTS` sets each stored field, so laying it over the current lists leaves nothing of
    // them, for any user.
    clear: () => change(() => EMPTY_LISTS),
  };

  async function decode(content: Buffer): Promise<string> {
    if (!encryption) return content.toString();
    // Decoding and encoding both wait here, so `safeStorage` isn't used before it is ready.
    await encryption.whenReady();
    return (await encryption.safeStorage.decryptStringAsync(content)).result;
  }

  async function encode(text: string): Promise<Buffer | string> {
    if (!encryption) return text;
    await encryption.whenReady();
    return encryption.safeStorage.encryptStringAsync(text);
  }
}

function isLive({ endsAt }: AlwaysAllowEntry, now: number): boolean {
  // The end time itself is already too late: with `endsAt` 2000, an entry is live at 1999 and not
  // at 2000.
  return endsAt === null || now < endsAt;
}

function isOf(entry: UserAlwaysAllowKey, { id, scope, userId }: UserAlwaysAllowKey): boolean {
  // The scope is part of the key, so a project and a forgebay with equal ids stay separate. Name
  // and end time don't count, which lets a new confirmation change them.
  return entry.userId === userId && entry.scope === scope && entry.id === id;
}
