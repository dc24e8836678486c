/*
 * Checks when a reviewed file whose folder has vanished is still accepted. Each row runs the same
 * check twice on one throwaway project, with the folder there and then with it gone or replaced,
 * and a row with an error code expects that second run to fail.
 */
import { rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { expectFolder } from "./expect-folder.ts";

test.each<[what: string, path: string, gone: string, problem?: string, replace?: (place: string) => void]>([
  ["travels if its ignored folder was cleaned away", "api/conf/dev/.env", "api/conf"],
  ["travels if its folder is gone, but lay in a chosen folder beside the repositories", "infra/dev/.env", "infra/dev"],
  ["is refused if its folder is gone, and nothing around it travels", "web/dev/.env", "web/dev", "ENOENT"],
  [
    "is refused if a file has replaced its folder",
    "api/conf/.env",
    "api/conf",
    "ENOTDIR",
    (place) => writeFileSync(place, ""),
  ],
  [
    "is refused if a link has replaced its folder",
    "api/conf/dev/.env",
    "api/conf",
    "ENOENT",
    (place) => symlinkSync("../infra", place),
  ],
  ["is refused if a folder above it is a link in the last commit", "api/linked/dev/.env", "api/linked/dev", "ENOENT"],
])("a reviewed file %s", async (_what, path, gone, problem, replace) => {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("api");
  symlinkSync("../..", join(root, "api/linked"));
  git("api", "add", "linked");
  git("api", "commit", "--quiet", "--message=Link");
  // Leaves the link in the last commit alone. The last row can then have a real folder at
  // "api/linked", so only the commit can reveal the link.
  rmSync(join(root, "api/linked"));
  // The second file keeps "infra" in place when a row deletes "infra/dev".
  write({ [path]: "", "infra/main.tf": "" });
  const check = async () => {
    const layout = { projectRoot: root, repos: [{ repoRoot: join(root, "api") }] };
    await expectFolder({ ...layout, selectedProjectRootEntryRelPaths: ["infra"] }, join(root, path));
  };
  await check();
  rmSync(join(root, gone), { recursive: true });
  // Runs after the removal, since a link can't be created where something still exists.
  replace?.(join(root, gone));
  if (problem) await expect(check()).rejects.toMatchObject({ code: problem });
  else await check();
});
