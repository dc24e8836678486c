/*
 * Checks that encrypted text outlives the object that made it, and that foreign or altered data
 * and an unavailable store are refused.
 */
import { mkdtempSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createSafeStorage } from "./safe-storage.ts";

test("the next run can decrypt what this one encrypts, unless the key store refuses", () => {
  const folder = mkdtempSync(join(tmpdir(), "storage-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  // The "data" folder doesn't exist yet, so the key's folder must be created too.
  const path = join(folder, "data", "key");
  const encrypted = createSafeStorage(path).safeStorage.encryptString("héllo");
  expect(statSync(path).mode & 0o777).toBe(0o600);

  // A second object on the same path plays the next run.
  const { safeStorage, setAvailable } = createSafeStorage(path);
  expect(safeStorage.decryptString(encrypted)).toBe("héllo");
  expect(() => safeStorage.decryptString(Buffer.from("plain text"))).toThrow();
  // Flips one bit of the encrypted text, which the authentication tag must reveal.
  encrypted[encrypted.length - 1]! ^= 1;
  expect(() => safeStorage.decryptString(encrypted)).toThrow();

  setAvailable(false);
  expect(safeStorage.isEncryptionAvailable()).toBe(false);
  expect(() => safeStorage.encryptString("x")).toThrow();
});
