/*
 * Follows one stored sign-in through `createAccounts` with macOS behavior: read from a plain file,
 * encrypted, renewed and removed. The files are real, in a temporary folder for each test, while
 * the platform and the crash reports are faked.
 */
import { mkdtemp, readdir, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { fakeAccessToken } from "../service-client/testing.ts";
import { createAccounts } from "./create-accounts.ts";

/**
 * The suffix is the URL stubbed below without its punctuation, so the two must change together.
 */
const TOKEN_KEY = "__convexAuthJWT_httpbasetest";

let userData: string;
beforeEach(async () => {
  userData = await mkdtemp(join(tmpdir(), "accounts-"));
  vi.stubEnv("VITE_CONVEX_URL", "http://base.test");
  vi.spyOn(console, "info").mockReturnValue();
});
afterEach(async () => {
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
  await rm(userData, { recursive: true });
});

test("reports changes of the stored sign-in, and on macOS encrypts it once the app is ready", async () => {
  // Must be there before `createAccounts`, which looks up the viewer as soon as it is called.
  await writeFile(
    join(userData, "desktop-auth-storage.json"),
    JSON.stringify({ [TOKEN_KEY]: fakeAccessToken("anna|1") }),
  );
  // Held open so that the first report is seen to come before the app is ready.
  const ready = Promise.withResolvers<void>();
  const syncViewer = vi.fn();
  const onAccountChange = vi.fn();
  const { part } = createAccounts({
    crashReports: { captureException: vi.fn(), syncViewer },
    env: {},
    getMainWindow: () => null,
    onAccountChange,
    // An arrow, because `part` has no value until `createAccounts` returns.
    onAuthChange: () => void part.onAuthChange(),
    platform: {
      app: { getAppPath: () => userData, getPath: () => userData, isPackaged: false, whenReady: () => ready.promise },
      safeStorage: {
        // Reverses the fake encryption below, whose UTF-16 bytes differ from the plain text.
        decryptStringAsync: async (encrypted: Buffer) => ({
          result: encrypted.toString("utf16le"),
          shouldReEncrypt: false,
        }),
        encryptStringAsync: async (text: string) => Buffer.from(text, "utf16le"),
      },
    } as never,
    requestAppRestart: () => true,
    systemPlatform: "darwin",
  });
  await vi.waitFor(() => expect(syncViewer).toHaveBeenLastCalledWith({ userId: "anna", email: null }));

  ready.resolve();
  await part.whenReady["authStorage.migrateLegacyFile"]();
  expect(await readdir(userData)).toEqual(["desktop-auth-storage.enc"]);
  const { authStorage } = part.bridge;
  // The same user with another token: the viewer is synced a second time, but the account has not
  // changed.
  await authStorage.setItem(TOKEN_KEY, fakeAccessToken("anna|2"));
  await vi.waitFor(() => expect(syncViewer).toHaveBeenCalledTimes(2));
  expect(onAccountChange).not.toHaveBeenCalled();
  await authStorage.removeItem(TOKEN_KEY);
  // `syncViewer` runs before `onAccountChange`, so once this wait ends, the last sync can be
  // checked directly.
  await vi.waitFor(() => expect(onAccountChange).toHaveBeenCalledOnce());
  expect(syncViewer).toHaveBeenLastCalledWith(null);
});
