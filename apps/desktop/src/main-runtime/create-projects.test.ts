/*
 * Checks that a deleted project's folder goes from a temporary home directory even when freeing
 * its ports fails, with stubs for the dependencies.
 */
import { existsSync, mkdirSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createProjects, type ProjectsDeps } from "./create-projects.ts";

test("removes the local state of a deleted project, even if its ports can't be freed", async () => {
  const error = vi.spyOn(console, "error").mockReturnValue();
  const homeDir = mkdtempSync(join(tmpdir(), "projects-"));
  // Runs when the test fails too, so no temporary folder is left behind.
  onTestFinished(() => rmSync(homeDir, { recursive: true }));
  const folder = join(homeDir, ".forgebay-dev/projects/harbor-1");
  mkdirSync(folder, { recursive: true });
  const { part } = createProjects({
    accounts: { homeDir, resolveDesktopAccountScope: async () => null, controlPlaneClient: {} },
    forgetProjectPorts: () => Promise.reject(new Error("The disk is full.")),
    platform: { app: { getAppPath: () => "", getPath: () => homeDir, isPackaged: false } },
  } as unknown as ProjectsDeps);

  const names = { alias: "harbor", canonical: null, projectId: "harbor-1", providerInstanceId: null };
  // The fingerprint must not be empty, or the cleanup would skip the port release and the stubbed
  // failure would never happen.
  await part.bridge.destroyedProjects.cleanupDestroyedDesktopProject({ ...names, projectFingerprint: "f1" });
  expect(existsSync(folder)).toBe(false);
  // Shows that the failed release was logged and not silently dropped.
  expect(error).toHaveBeenCalledOnce();
});
