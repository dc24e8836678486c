/*
 * Checks where a project's init files lie, with and without an account, and which ids may become
 * part of a path.
 */
import { join } from "node:path";
import { expect, test } from "vitest";
import { resolveForgebayDir } from "../state-directory.ts";
import {
  isDesktopInitEnvStagingId,
  resolveDesktopInitLocalLockPath,
  resolveDesktopInitScanOutputPath,
} from "./project-init-paths.ts";
import { resolveDesktopInitCodexAssetPaths } from "./scan-assets.ts";

const project = { accountScope: null, homeDir: "/home/mira", projectId: "shop" };

test("a project's setup lies in its account's folder, or without an account directly in the state directory", () => {
  const state = resolveForgebayDir(project.homeDir);
  expect(resolveDesktopInitLocalLockPath(project)).toBe(
    join(state, "projects/shop/desktop-init/desktop-init.lock.json"),
  );
  expect(
    resolveDesktopInitScanOutputPath({ ...project, accountScope: { accountKey: "key" }, category: "services" }),
  ).toBe(join(state, "accounts/key/projects/shop/desktop-init/scans/services.json"));
  // A project id becomes a folder name in the path, so ids that are empty, climb up or contain a
  // slash must throw.
  for (const projectId of ["../..", "..", "a/b", ""]) {
    expect(() => resolveDesktopInitLocalLockPath({ ...project, projectId })).toThrow("plain folder name");
  }
});

test("ids of staged files are plain file names", () => {
  // Only 8 to 64 lowercase hex digits pass. The others are too short, too long, in capitals, end
  // in a line break or climb out of the folder.
  const ids = ["a".repeat(7), "0".repeat(8), "f".repeat(64), "a".repeat(65), "ABCDEF12", "abcdef12\n", "../abcdef"];
  expect(ids.filter(isDesktopInitEnvStagingId)).toEqual(["0".repeat(8), "f".repeat(64)]);
});

test("each scan has its prompt and its schema", () => {
  const { databases, services } = resolveDesktopInitCodexAssetPaths({ assetRoot: "/assets" });
  expect(databases.promptPath).toBe("/assets/prompts/local-scan-databases.md");
  expect(services.schemaPath).toBe("/assets/schema/services-schema.json");
});
