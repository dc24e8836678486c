/*
 * Checks how versions are ordered, and that the clean-up built for managed versions deletes
 * nothing but folders of older ones, using a real temporary folder.
 */
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { compareSemver, removeOlderManagedCodexVersions } from "./managed-versions.ts";

// Numeric parts of a pre-release compare as numbers: alpha.2 comes before alpha.10, though as text
// it would come after. Anything without exactly three numbers gives null.
test.each([
  ["1.2.3", " v1.2.3 ", 0],
  ["1.2.3+build.7", "V01.2.3", 0],
  ["1.2.3-", "1.2.3", 0],
  ["1.10.0", "1.9.9", 1],
  ["1.2.3-alpha", "1.2.3", -1],
  ["1.2.3-alpha.2", "1.2.3-alpha.10", -1],
  ["1.2.3-alpha.1", "1.2.3-alpha.beta", -1],
  ["1.2.3-alpha", "1.2.3-alpha.1", -1],
  ["1.2.3-rc-1+a", "1.2.3-rc-2", -1],
  ["1.2", "1.2.0", null],
  ["1.2.3.4", "1.2.3", null],
  ["1.x.3", "1.2.3", null],
  ["", "1.2.3", null],
])("%j compared with %j: %s", (first, second, result) => {
  expect(compareSemver(first, second)).toBe(result);
  // Swapping the sides flips the sign. The `&&` keeps null and 0 as they are: `-0` would fail,
  // since `toBe` tells it from 0.
  expect(compareSemver(second, first)).toBe(result && -result);
});

test("only folders of older versions are removed", async () => {
  const versionsDir = mkdtempSync(join(tmpdir(), "orvane-versions-"));
  for (const name of ["0.150.0", "0.166.0", "0.170.0", ".tmp-0.1.0"])
    mkdirSync(join(versionsDir, name, "bin"), { recursive: true });
  // A plain file with an old version's name, which must survive.
  writeFileSync(join(versionsDir, "0.100.0"), "");
  // "latest" can't be compared with a version, so nothing may go.
  expect(await removeOlderManagedCodexVersions({ currentVersion: "latest", versionsDir })).toEqual([]);
  expect(await removeOlderManagedCodexVersions({ currentVersion: "0.166.0", versionsDir })).toEqual(["0.150.0"]);
  // Left are 0.166.0, 0.170.0, the .tmp folder and the file.
  expect(readdirSync(versionsDir)).toHaveLength(4);
  rmSync(versionsDir, { recursive: true });
});
