import { rmSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { expectFolder } from "./expect-folder.ts";

test.each<[what: string, path: string, gone: string, problem?: string, replace?: (place: string) => void]>([
  ["is ignored, and cleaned away", "api/conf/dev/.env", "api/conf"],
  ["is in a chosen folder beside the repositories", "infra/dev/.env", "infra/dev"],
  ["is in one that nobody has chosen, such as a repository's former name", "web/dev/.env", "web/dev", "ENOENT"],
  ["is a file now", "api/conf/.env", "api/conf", "ENOTDIR", (place) => writeFileSync(place, "")],
  ["is behind a link now", "api/conf/dev/.env", "api/conf", "ENOENT", (place) => symlinkSync("../infra", place)],
  ["is behind a link by the last commit", "api/linked/dev/.env", "api/linked/dev", "ENOENT"],
])("a reviewed file whose folder %s", async (_what, path, gone, problem, replace) => {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("api");
  symlinkSync("../..", join(root, "api/linked"));
  git("api", "add", "linked");
  git("api", "commit", "--quiet", "--message=Link");
  rmSync(join(root, "api/linked"));
  write({ [path]: "", "infra/main.tf": "" });
  const check = async () => {
    const layout = { projectRoot: root, repos: [{ repoRoot: join(root, "api") }] };
    await expectFolder({ ...layout, selectedProjectRootEntryRelPaths: ["infra"] }, join(root, path));
  };
  await check();
  rmSync(join(root, gone), { recursive: true });
  replace?.(join(root, gone));
  if (problem) await expect(check()).rejects.toMatchObject({ code: problem });
  else await check();
});
