import { symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { createDesktopSetupReviewState } from "./create-desktop-setup-review-state.ts";
import { readFileNotes } from "./read-file-notes.ts";

test("the review says where links lead, and what travels with git's history", async () => {
  const { createRepo, git, root, write } = createTestProject();
  write({ "shop/api/committed.pem": "" });
  symlinkSync("../../home/.ssh/id", join(root, "shop/api/forgotten.pem"));
  createRepo("shop/api", { "data/.gitkeep": "" });
  git("shop/api", "rm", "--quiet", "--cached", "forgotten.pem");
  createRepo("lib", { "lib.pem": "" });
  git("shop/api", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", join(root, "lib"), "lib");
  git("shop", "init", "--quiet", "new");
  write({
    "shop/new/key.pem": "",
    "home/.ssh/id": "",
    "home/.ssh/added": "",
    "home/dotfiles/npmrc": "",
    "home/dotfiles/pgpass": "",
    "home/shared.env": "",
    "shop/api/staged.pem": "",
    "shop/notes/key.pem": "",
  });
  git("shop/api", "add", "staged.pem");
  symlinkSync("dotfiles/npmrc", join(root, "home/.npmrc"));
  symlinkSync("dotfiles/pgpass", join(root, "home/.pgpass"));
  symlinkSync("../../home/.ssh/id", join(root, "shop/api/deploy.pem"));
  symlinkSync("gone", join(root, "shop/api/gone.pem"));

  const toEntry = (path: string) => ({ path, description: "" });
  const plain = ["new/key.pem", "api/staged.pem", "api/gone.pem", "notes/key.pem", "../elsewhere"];
  const setupPlan = createTestSetupPlan({
    envFiles: [{ path: "~/.ssh/added", source: "user" }],
    secretFiles: ["api/committed.pem", "api/lib/lib.pem", "api/forgotten.pem", "api/deploy.pem", ...plain].map(toEntry),
    externalConfigs: ["~/.npmrc", "~/.ssh/id", "~/", "~/shared.env", "~/dotfiles"].map(toEntry),
    extraArtifacts: [toEntry("api/data/")],
  });
  const projectLayout = await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: join(root, "shop") });
  const fileNotes = await readFileNotes({ homeDir: join(root, "home"), projectLayout, setupPlan });
  const { sections } = createDesktopSetupReviewState({ fileNotes, setupPlan });
  const items = sections.flatMap((section) => section.items);
  const committed = "What Git has of it travels with the history, also when you leave it out.";
  const personal = "Your own keys or passwords lie there. It travels only if you choose it.";
  expect(items.map(({ included, title, warning }) => [title, included, warning])).toEqual([
    ["~/.ssh/added", true, null],
    ["api/committed.pem", true, committed],
    ["api/lib/lib.pem", true, committed],
    ["api/forgotten.pem", false, committed],
    ["api/deploy.pem", false, `A link: ${root}/home/.ssh/id travels in its place.`],
    ...plain.map((path) => [path, true, null]),
    ["~/.npmrc", true, `A link: ${root}/home/dotfiles/npmrc travels in its place.`],
    ["~/.ssh/id", false, personal],
    ["~/", false, personal],
    ["~/shared.env", true, null],
    ["~/dotfiles", false, personal],
    ["api/data/", true, committed],
  ]);
});
