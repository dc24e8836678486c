/*
 * Checks on a real temporary folder which cache entries the clean-up deletes and which it must
 * leave. `fill` builds one entry from a list of names, the clean-up runs, and the entry's
 * existence is the result.
 */
import { existsSync, mkdirSync, mkdtempSync, renameSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { DESKTOP_PROD_APP_ID } from "../../foundation/app-identity.ts";
import { cleanupObsoleteDesktopUpdates } from "./cleanup-obsolete-desktop-updates.ts";

/**
 * Mixes upper and lower case, since both must be recognised.
 */
const uuid = "0123abcd-0123-ABCD-0123-0123456789ab";
let homeDir: string;
let cache: string;
beforeEach(() => {
  vi.spyOn(console, "info").mockReturnValue();
  homeDir = mkdtempSync(join(tmpdir(), "orvane-cache-"));
  // The same path below the home folder that the clean-up walks, one name at a time.
  cache = join(homeDir, "Library/Caches", DESKTOP_PROD_APP_ID, "org.sparkle-project.Sparkle");
});
afterEach(() => rmSync(homeDir, { recursive: true }));

/** Fills one entry folder; a name that ends in "/" is a folder, one that ends in "@" a link. */
function fill(kind: string, names: readonly string[]): string {
  const entry = join(cache, kind, "entry");
  mkdirSync(entry, { recursive: true });
  for (const name of names) {
    if (name.endsWith("/")) mkdirSync(join(entry, name));
    else if (name.endsWith("@")) symlinkSync("/", join(entry, name));
    else writeFileSync(join(entry, name), "");
  }
  return entry;
}

test.each([
  ["PersistentDownloads", ["Orvane 1.0.1133/"], true],
  ["PersistentDownloads", ["Orvane 1.0.1134/"], false],
  ["PersistentDownloads", ["Orvane 1.0.1134.7/"], false],
  ["PersistentDownloads", ["Orvane 1.1.0/"], false],
  ["PersistentDownloads", ["Orvane 1.0.1133/", "other/"], false],
  ["PersistentDownloads", ["Orvane 1.0.1133"], false],
  ["Installation", ["Orvane-1.0.1133-arm64.zip", "extracted/"], true],
  ["Installation", [`${uuid}-0.9.2000-x64.dmg`], true],
  ["Installation", ["Orvane-1.0.1133-arm64.zip", "notes.txt"], false],
  ["Installation", ["Orvane-1.0.1133-arm64.zip", "link@"], false],
  ["Installation", ["Orvane-1.0.1133-ia32.zip"], false],
  ["Installation", ["Orvane1.0.1133.9-1.0.1134.1.delta"], true],
  ["Installation", ["Orvane1.0.1134.9-1.0.1135.1.delta"], false],
])("removes an entry of %s with %j: %s", async (kind, names, removed) => {
  const entry = fill(kind, names);
  await cleanupObsoleteDesktopUpdates({ homeDir, installedVersion: "1.0.1134" });
  expect(existsSync(entry)).toBe(!removed);
});

test("removes nothing behind a link, or if the installed version has an unknown form", async () => {
  const entry = fill("PersistentDownloads", ["Orvane 1.0.1/"]);
  await cleanupObsoleteDesktopUpdates({ homeDir, installedVersion: "2.0.0-beta" });
  // With "Library" gone, the clean-up must end quietly and not reject.
  renameSync(join(homeDir, "Library"), join(homeDir, "Elsewhere"));
  await cleanupObsoleteDesktopUpdates({ homeDir, installedVersion: "2.0.0" });
  // Now the path resolves again, but through a link. 1.0.1 is older than 2.0.0, so only the
  // refusal to follow links saves the entry.
  symlinkSync("Elsewhere", join(homeDir, "Library"));
  await cleanupObsoleteDesktopUpdates({ homeDir, installedVersion: "2.0.0" });
  // `existsSync` follows the link, so the old path still finds the entry; one check at the end
  // covers all three runs.
  expect(existsSync(entry)).toBe(true);
});
