/*
 * Runs the packing on a disk that is too small, then on the same disk enlarged. This shows that a
 * failure carries a message for the user, leaves no file behind and doesn't hinder the next
 * attempt.
 */
import { execFileSync } from "node:child_process";
import { randomBytes } from "node:crypto";
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitProjectStateDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test } from "vitest";
import { createTestProject } from "../../testing/create-test-project.ts";
import { mountSmallDisk } from "../../testing/mount-small-disk.ts";
import { packBundle, resolveBundleDir } from "./pack-bundle.ts";

test("reports a full disk, and deletes the incomplete bundle", async ({ skip }) => {
  const { root, write } = createTestProject();
  // Random content hardly shrinks in gzip, so the archive can't slip onto the small disk by
  // compressing well.
  write({ "staging/packed": randomBytes(1_000_000).toString("latin1") });
  const project = { accountScope: null, homeDir: join(root, "home"), projectId: "shop-1" };
  const disk = resolveDesktopInitProjectStateDir(project);
  mountSmallDisk(disk, skip);

  const pack = () => packBundle({ project, signal: new AbortController().signal, stagingRoot: join(root, "staging") });
  await expect(pack()).rejects.toMatchObject({ userMessage: expect.stringContaining("Free some space") });
  // The folder itself remains; the file in it is gone.
  expect(readdirSync(resolveBundleDir(project))).toEqual([]);
  execFileSync("mount", ["-o", "remount,size=5m", disk]);
  expect((await pack()).encryptedSizeBytes).toBeGreaterThan(1_000_000);
});
