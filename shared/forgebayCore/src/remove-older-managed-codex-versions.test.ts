import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { removeOlderManagedCodexVersions } from "./remove-older-managed-codex-versions.ts";

test("only folders of older versions are removed", async () => {
  const versionsDir = mkdtempSync(join(tmpdir(), "orvane-versions-"));
  for (const name of ["0.150.0", "0.166.0", "0.170.0", ".tmp-0.1.0"])
    mkdirSync(join(versionsDir, name, "bin"), { recursive: true });
  writeFileSync(join(versionsDir, "0.100.0"), "");
  expect(await removeOlderManagedCodexVersions({ currentVersion: "latest", versionsDir })).toEqual([]);
  expect(await removeOlderManagedCodexVersions({ currentVersion: "0.166.0", versionsDir })).toEqual(["0.150.0"]);
  expect(readdirSync(versionsDir)).toHaveLength(4);
  rmSync(versionsDir, { recursive: true });
});
