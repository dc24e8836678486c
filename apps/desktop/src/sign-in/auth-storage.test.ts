/*
 * Tests the sign-in storage on real files, in a new temporary folder for each test: simultaneous
 * and conditional writes, damaged files, failing writes and encryption. A second storage on the
 * same path shows what has reached the file, because the first may also answer from changes that
 * it holds in memory. Only interval timers are faked, so failed writes are retried when a test
 * moves the clock, while file access goes on as usual.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDesktopAuthStorage, resolveDesktopAuthStoragePath } from "./auth-storage.ts";

let folder: string;
let path: string;
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  folder = await mkdtemp(join(tmpdir(), "auth-storage-"));
  path = resolveDesktopAuthStoragePath(folder);
});
afterEach(async () => {
  vi.useRealTimers();
  vi.restoreAllMocks();
  await rm(folder, { recursive: true, force: true });
});

test("entries that are written at the same time are all kept, whatever their keys", async () => {
  const onWrite = vi.fn();
  const storage = createDesktopAuthStorage(path, { onWrite });
  // Removing an absent key changes nothing, so no file is created. It still counts as a finished
  // removal for `onWrite`.
  await storage.removeItem("absent");
  expect(await readdir(folder)).toEqual([]);
  expect(await storage.getItem("absent")).toBeNull();

  // The last two keys are names that plain objects inherit. They would be lost or found by mistake
  // if entries were looked up on such an object.
  const keys = ["token", "__proto__", "constructor"];
  await Promise.all(keys.map((key) => storage.setItem(key, `value of ${key}`)));
  expect(await Promise.all(keys.map(storage.getItem))).toEqual(keys.map((key) => `value of ${key}`));
  await Promise.all(keys.map(storage.removeItem));
  expect(await readFile(path, "utf8")).toBe("{}");
  // One removal of the absent key, three sets and three removals make seven calls.
  expect(onWrite).toHaveBeenCalledTimes(7);
});

test("entries are changed only if the expected value is still stored", async () => {
  const storage = createDesktopAuthStorage(path);
  await storage.setItem("refresh", "r1");
  // Both calls expect "r1", but they take turns: the first stores "r2", so the second finds "r2",
  // returns false and changes neither entry.
  const replace = (by: string) => storage.setItems({ token: by, refresh: by }, { refresh: "r1" });
  expect(await Promise.all([replace("r2"), replace("late")])).toEqual([true, false]);
  expect([await storage.getItem("token"), await storage.getItem("refresh")]).toEqual(["r2", "r2"]);
});

test("a damaged file doesn't prevent a sign-in, and none of its text is logged", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const storage = createDesktopAuthStorage(path);
  await writeFile(path, "secret-token");
  // The second read fails in the same way, but the problem is logged only once.
  expect([await storage.getItem("token"), await storage.getItem("token")]).toEqual([null, null]);
  // A fixed message, because the error of a JSON parser can quote the text that it failed on.
  const notJson = { error: "The stored sign-in is not valid JSON." };
  expect(error.mock.calls).toEqual([["[desktop-auth] storage could not be read", notJson]]);

  // One value that isn't a string makes the whole file unusable: the token beside it isn't read
  // either, and the next write starts from nothing.
  await writeFile(path, '{"token":"old","count":1}');
  expect(await storage.getItem("token")).toBeNull();
  await storage.setItem("token", "new");
  expect(JSON.parse(await readFile(path, "utf8"))).toEqual({ token: "new" });
});

test("a full disk doesn't end sessions or undo a sign-out", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  // Makes temporary files impossible, since their names would be too long.
  const full = join(folder, "n".repeat(240));
  await writeFile(full, '{"mira":"token 1","tomas":"token 1"}');
  const storage = createDesktopAuthStorage(full);
  // The new token is as long as the old one, and the removal makes the content shorter. Both must
  // reach the file even though no temporary file can be created.
  await storage.setItem("mira", "token 2");
  await storage.removeItem("tomas");
  expect(await createDesktopAuthStorage(full).getItem("mira")).toBe("token 2");
  expect(await readFile(full, "utf8")).not.toContain("tomas");

  const long = "t".repeat(100);
  // This value makes the content longer than before. The running storage has to return it in any
  // case, and the attempt to write it must not cost the other session its stored token.
  await storage.setItem("tomas", long);
  expect([await storage.getItem("mira"), await storage.getItem("tomas")]).toEqual(["token 2", long]);
  expect(await createDesktopAuthStorage(full).getItem("mira")).toBe("token 2");
});

/** A fake keychain: it "encrypts" a text by putting the key before it. With null as the key, it refuses access. */
function fakeKeychain(key: string | null) {
  const problems: string[] = [];
  // The methods look up `keychain.key` on each call, so a test can change the key or refuse access
  // midway by assigning to it.
  const keychain = {
    key,
    problems,
    encryption: {
      whenReady: async () => {},
      onStorageProblem: (reason: string) => problems.push(reason),
      safeStorage: {
        async encryptStringAsync(text: string) {
          if (keychain.key === null) throw new Error("denied");
          return Buffer.from(keychain.key + text);
        },
        async decryptStringAsync(encrypted: Buffer) {
          const text = encrypted.toString();
          // With the key "k2", the content `k1{"token":"plain"}` fails here, since it starts with
          // another key.
          if (keychain.key === null || !text.startsWith(keychain.key)) throw new Error("wrong key");
          return { result: text.slice(keychain.key.length) };
        },
      },
    },
  };
  return keychain;
}

test("macOS: the content of an unencrypted file is encrypted, and the file removed", async () => {
  const info = vi.spyOn(console, "info").mockReturnValue();
  const storage = createDesktopAuthStorage(path, fakeKeychain("k1"));
  // Without an old file, the migration creates and logs nothing.
  await storage.migrateLegacyFile();
  expect(await readdir(folder)).toEqual([]);
  expect(info).not.toHaveBeenCalled();

  await storage.setItem("token", "encrypted");
  // Now both files exist. The plain one takes precedence when reading, and the migration puts its
  // content in place of the encrypted one.
  await writeFile(path, '{"token":"plain"}');
  expect(await storage.getItem("token")).toBe("plain");
  await storage.migrateLegacyFile();
  expect(info.mock.calls).toEqual([["[desktop-auth] storage encrypted"]]);
  expect(await readdir(folder)).toEqual(["desktop-auth-storage.enc"]);
  expect(await readFile(join(folder, "desktop-auth-storage.enc"), "utf8")).toBe('k1{"token":"plain"}');
});

test("macOS: nothing is lost while the keychain refuses, and a file it can't decrypt reads as signed out", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const keychain = fakeKeychain("k1");
  const storage = createDesktopAuthStorage(path, keychain);
  await storage.setItem("mira", "old");
  await storage.setItem("tomas", "value");
  keychain.key = null;
  // The write fails, so the change stays in memory, and the read that follows finds it there
  // although the file can't be decrypted.
  await storage.setItem("mira", "new");
  expect(await storage.getItem("mira")).toBe("new");
  // `splice(0)` also empties the list, so that the check further down sees only later problems. A
  // set is compared because the number of reports doesn't matter here.
  expect(new Set(keychain.problems.splice(0))).toEqual(new Set(["keychain_unavailable"]));
  keychain.key = "k1";
  // Sets off the retry, which reads the file again and adds the change in memory, so the untouched
  // entry survives as well. The write goes on in the background, hence the wait.
  vi.advanceTimersByTime(1_000);
  const encrypted = join(folder, "desktop-auth-storage.enc");
  await vi.waitFor(async () => expect(await readFile(encrypted, "utf8")).toBe('k1{"mira":"new","tomas":"value"}'));

  error.mockClear();
  keychain.key = "k2";
  expect([await storage.getItem("mira"), await storage.getItem("mira")]).toEqual([null, null]);
  expect(keychain.problems).toEqual(["unreadable", "unreadable"]);
  // Succeeds with the key "k2" and replaces the unreadable file. The next failure, caused by "k3",
  // is therefore logged again, which makes two logs in all.
  await storage.setItem("other", "value");
  keychain.key = "k3";
  await storage.getItem("other");
  // Logged only once until the next successful write.
  const unreadable = ["[desktop-auth] storage could not be read", { error: "wrong key" }];
  expect(error.mock.calls).toEqual([unreadable, unreadable]);
});
