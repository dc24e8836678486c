/*
 * Tests the search for the scans' files with copies of the repository's real assets in a temporary
 * folder, first with no copy, then with two.
 */
import { cpSync, mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { resolvePackagedCodexAssetPaths } from "./resolve-packaged-codex-asset-paths.ts";

const folder = mkdtempSync(join(tmpdir(), "scan-assets-"));
afterAll(() => rmSync(folder, { recursive: true, force: true }));

test("takes the scans' files from the first place that has all of them", async () => {
  const place = { cwd: folder, resourcesPath: join(folder, "resources") };
  // Searches again at each call, so it notices files that were added or removed in between.
  const findPrompt = async () => (await resolvePackagedCodexAssetPaths(place)).services.promptPath;
  await expect(findPrompt()).rejects.toThrow("assets are missing");

  const source = join(import.meta.dirname, "../../../../shared/forgebayCore/assets/desktop-init-codex");
  const inResources = join(place.resourcesPath, "desktop-init-codex");
  const inFolder = join(folder, "assets/desktop-init-codex");
  for (const root of [inResources, inFolder]) cpSync(source, root, { recursive: true });
  expect(await findPrompt()).toContain(inResources);
  // The prompt is still there, but one missing schema rules out the whole folder, so the prompt
  // comes from the other one.
  rmSync(join(inResources, "schema/services-schema.json"));
  expect(await findPrompt()).toContain(inFolder);
});
