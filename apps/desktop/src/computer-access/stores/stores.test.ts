/*
 * Runs the stores for the computer's state and for its allowlist against real files in a temporary
 * folder. `openState` and `openList` build a new store over the same folder each time, so a test
 * can compare what a store holds in memory with what a second one finds on disk. `read` gives the
 * raw text of a file, for checks on the stored form itself. Several tests start calls together
 * without waiting, to show that changes are applied one after the other.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import {
  type AllowlistEncryption,
  createDesktopComputerAccessAllowlist,
} from "./create-desktop-computer-access-allowlist.ts";
import { createDesktopComputerAccessState } from "./create-desktop-computer-access-state.ts";

let userDataPath: string;
beforeEach(async () => {
  userDataPath = await mkdtemp(join(tmpdir(), "computer-access-"));
});
afterEach(() => rm(userDataPath, { recursive: true }));

const read = (name: string) => readFile(join(userDataPath, name), "utf8");
const openState = () => createDesktopComputerAccessState({ userDataPath });
/**
 * Without encryption the list is stored as plain JSON, which lets tests parse the `.enc` file. The
 * log comes back with the store so that a test can look at its calls.
 */
const openList = (encryption: AllowlistEncryption | null = null, log = vi.fn()) => ({
  ...createDesktopComputerAccessAllowlist({ userDataPath, encryption, log }),
  log,
});

test("a computer keeps its id, and simultaneous changes all apply", async () => {
  const state = openState();
  // Both reads start before either has finished, so equal ids show that a store makes up its id
  // once and not per call.
  const [first, second] = await Promise.all([state.get(), state.get()]);
  expect(first.computerId).toBe(second.computerId);
  // Reading alone writes nothing; the new id reaches the disk with the first change.
  expect(await readdir(userDataPath)).toEqual([]);

  await state.enable({ userId: "mira", email: "mira@example" });
  await Promise.all([state.setPaused(true), state.disable()]);
  const off = { version: 1, computerId: first.computerId, enabledUserId: null, enabledEmail: null, paused: false };
  expect(await state.get()).toEqual(off);
  expect(await read("computer-access.json")).toBe(`${JSON.stringify(off, null, 2)}\n`);
  // A store opened afresh has nothing in memory, so this answer comes from the file.
  expect(await openState().get()).toEqual(off);
});

test.each([
  ["damaged", "{", null],
  ["of another version", '{"version":2,"computerId":"a"}', null],
  ["without an account", '{"version":1,"computerId":" a ","enabledUserId":" ","enabledEmail":"x","paused":true}', "a"],
])("with a file that is %s, computer access is off", async (_what, text, computerId) => {
  // In the last case the id " a " is trimmed to "a". The blank user id counts as no account, and
  // then the email "x" and the pause are dropped with it. The other two texts yield no id, so a
  // new one of 36 characters is expected.
  await writeFile(join(userDataPath, "computer-access.json"), text);
  expect(await openState().get()).toMatchObject({
    computerId: computerId ?? expect.stringMatching(/^[\w-]{36}$/),
    enabledUserId: null,
    enabledEmail: null,
    paused: false,
  });
});

test("a change that can't be written changes nothing, and the next one goes through", async () => {
  const folder = join(userDataPath, "profile");
  const state = createDesktopComputerAccessState({ userDataPath: folder });
  await state.enable({ userId: "mira", email: null });
  await rm(folder, { recursive: true });
  // A plain file in the folder's place makes each path below it invalid, so the next write has to
  // fail.
  await writeFile(folder, "in the way");
  await expect(state.setPaused(true)).rejects.toThrow();
  expect(await state.get()).toMatchObject({ enabledUserId: "mira", paused: false });
  // This store has no value in memory and must read. The failed read is passed on instead of being
  // taken for a missing file, which would start a new state with another id.
  await expect(createDesktopComputerAccessState({ userDataPath: folder }).get()).rejects.toThrow("ENOTDIR");
  await rm(folder);
  // Once the way is free, the folder is created again and the whole state is written from memory,
  // so the account survives although its file was deleted.
  expect(await state.setPaused(true)).toMatchObject({ enabledUserId: "mira", paused: true });
});

const entry = { userId: "mira", scope: "forgebay", id: "i1", name: "tidewatch", templateBox: false } as const;

test("a confirmation is valid only for its own account and source, and until it expires", async () => {
  const list = openList();
  // The third confirmation is for the same account and source as the first and replaces it: the
  // entry found below was confirmed at 12 and ends at 30, not at 20.
  await Promise.all([
    list.confirmAlwaysAllow({ ...entry, endsAt: 20, now: 10 }),
    list.confirmAlwaysAllow({ ...entry, userId: "tomas", endsAt: 15, now: 10 }),
    list.confirmAlwaysAllow({ ...entry, endsAt: 30, now: 12 }),
  ]);
  const find = (change: object) => list.findAlwaysAllow({ ...entry, now: 12, ...change });
  expect(await find({})).toEqual({ ...entry, confirmedAt: 12, endsAt: 30 });
  // The end is exclusive: an entry with `endsAt` 30 no longer counts when `now` is 30.
  for (const other of [{ now: 30 }, { userId: "ana" }, { scope: "project" }, { id: "i2" }]) {
    expect(await find(other)).toBeNull();
  }
  // A confirmation also drops expired entries, a removal doesn't.
  await list.removeAlwaysAllow({ ...entry, id: "i2" });
  expect(JSON.parse(await read("computer-access-allowlist.enc")).alwaysAllow).toHaveLength(2);
  // At 15 the entry of "tomas" has just expired and is dropped while "i2" is added: 2 - 1 + 1 = 2.
  await list.confirmAlwaysAllow({ ...entry, id: "i2", endsAt: null, now: 15 });
  expect(JSON.parse(await read("computer-access-allowlist.enc")).alwaysAllow).toHaveLength(2);
  await list.removeAlwaysAllow(entry);
  // An entry whose `endsAt` is null doesn't expire, so "i2" is still listed at 99.
  expect(await openList().listForUser("mira", 99)).toEqual({
    alwaysAllow: [{ ...entry, id: "i2", confirmedAt: 15, endsAt: null }],
    phonePairingId: null,
    wasReset: false,
  });
});

const isLinux = process.platform === "linux";
test.runIf(isLinux)(
  "a pause and a withdrawn permission are saved even when a full disk has no room for a second file",
  async () => {
    // Stands in for a full disk: the path is so long that a temporary file's longer name doesn't fit.
    const depth = 4_095 - "/computer-access-allowlist.enc".length;
    // The folder's path is padded to 4,065 characters, so that with the 30 of
    // "/computer-access-allowlist.enc" the whole has 4,095, the longest path that Linux accepts.
    // Names of 200 characters stay below the limit for a single name, and a slash at the end
    // becomes an "n" to keep the length.
    const full = userDataPath.padEnd(depth, `/${"n".repeat(200)}`).replace(/\/$/, "n");
    await mkdir(full, { recursive: true });
    const state = { version: 1, computerId: "a", enabledUserId: "mira", enabledEmail: null, paused: false };
    await writeFile(join(full, "computer-access.json"), JSON.stringify(state, null, 2));
    const lists = { version: 1, alwaysAllow: [{ ...entry, confirmedAt: 1, endsAt: null }], phoneApproval: null };
    await writeFile(join(full, "computer-access-allowlist.enc"), JSON.stringify(lists));

    const openAll = () => {
      const deps = { userDataPath: full, encryption: null, log: vi.fn() };
      return { state: createDesktopComputerAccessState(deps), list: createDesktopComputerAccessAllowlist(deps) };
    };
    const before = openAll();
    await before.state.setPaused(true);
    await before.list.removeAlwaysAllow(entry);
    // New stores, so that the checks read what was saved and not what the first ones remember.
    const after = openAll();
    expect(await after.state.get()).toEqual({ ...state, paused: true });
    expect(await after.list.findAlwaysAllow({ ...entry, now: 5 })).toBeNull();
  },
);

test("a newly paired phone replaces the last one, and counts only for its own account", async () => {
  const list = openList();
  await list.setPairedPhone({ userId: "tomas", pairingId: "p1", now: 1 });
  await list.setPairedPhone({ userId: "mira", pairingId: "p2", now: 1 });
  expect([await list.pairedPhoneFor("mira"), await list.pairedPhoneFor("tomas")]).toEqual(["p2", null]);
  await list.clearPairedPhone();
  expect(await list.pairedPhoneFor("mira")).toBeNull();
});

test("damaged entries are dropped, and an unreadable list counts as reset until the next confirmation", async () => {
  const path = join(userDataPath, "computer-access-allowlist.enc");
  const good = { ...entry, confirmedAt: 1, endsAt: null };
  // Each entry is wrong in one way. `JSON.stringify` leaves out an undefined field, so the first
  // one lacks `templateBox` in the file.
  const damaged = [{ ...good, templateBox: undefined }, { ...good, confirmedAt: 0 }, { ...good, endsAt: "5" }, null];
  await writeFile(path, JSON.stringify({ version: 1, alwaysAllow: [...damaged, good], phoneApproval: { userId: 1 } }));
  expect(await openList().listForUser("mira", 5)).toMatchObject({ alwaysAllow: [good], phonePairingId: null });

  await writeFile(path, '{"version":2}');
  const list = openList();
  expect(await list.listForUser("mira", 5)).toMatchObject({ alwaysAllow: [], wasReset: true });
  expect(list.log.mock.calls).toEqual([
    ['desktop_computer_access_allowlist_unreadable error="Unknown computer access list version."'],
  ]);
  // The confirmation writes a readable list again, which ends the reset.
  await list.confirmAlwaysAllow({ ...entry, endsAt: null, now: 5 });
  expect(await list.listForUser("mira", 5)).toMatchObject({ alwaysAllow: [{ id: "i1" }], wasReset: false });
});

test("where the list is encrypted, writing the file isn't enough to allow anything", async () => {
  // XOR with the same byte undoes itself, so one function serves both ways: "m" is 0x6d, becomes
  // 0x38 and turns back into 0x6d.
  const flip = (bytes: Uint8Array) => Buffer.from(bytes.map((byte) => byte ^ 0x55));
  const encryption: AllowlistEncryption = {
    whenReady: async () => {},
    safeStorage: {
      encryptStringAsync: async (text) => flip(Buffer.from(text)),
      decryptStringAsync: async (encrypted) => ({ result: flip(encrypted).toString() }),
    },
  };
  // Writes the entry as plain JSON. Decrypting that gives bytes that are no JSON, so the store
  // with encryption starts from an empty list.
  await openList().confirmAlwaysAllow({ ...entry, endsAt: null, now: 5 });
  const list = openList(encryption);
  expect(await list.listForUser("mira", 5)).toMatchObject({ alwaysAllow: [], wasReset: true });
  await list.confirmAlwaysAllow({ ...entry, endsAt: null, now: 5 });
  expect(await read("computer-access-allowlist.enc")).not.toContain("mira");
  expect(await openList(encryption).findAlwaysAllow({ ...entry, now: 5 })).not.toBeNull();
  // The mask removes the file type from the mode; what is left lets only the owner read and write.
  expect((await stat(join(userDataPath, "computer-access-allowlist.enc"))).mode & 0o777).toBe(0o600);
});
