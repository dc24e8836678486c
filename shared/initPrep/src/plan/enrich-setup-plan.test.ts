import { readdirSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { resolveDesktopInitEnvStagingDir } from "@orvane/forgebay-core/init-contract/project-init-paths";
import { expect, test } from "vitest";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { readEditableSetupFileContents, writeEditableSetupFileContents } from "./editable-setup-files.ts";
import { enrichSetupPlanEnvFiles } from "./enrich-setup-plan-env-files.ts";
import { enrichSetupPlanShellRcFiles } from "./enrich-setup-plan-shell-rc-files.ts";
import type { SetupPlan } from "./setup-plan.ts";

async function createScannedProject() {
  const { createRepo, git, root, write } = createTestProject();
  createRepo("shop/api", { ".gitignore": "*.env\n.env\n", "known.txt": "" });
  createRepo("shop/api/lib", { ".gitignore": "*.env\n" });
  git("shop/api", "add", "lib");
  createRepo("shop/web", { ".gitignore": ".env\n" });
  const projectRoot = join(root, "shop");
  const project = { accountScope: null, homeDir: join(root, "home"), projectId: "shop-1" };
  const projectLayout = await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: projectRoot });
  const stagingDir = resolveDesktopInitEnvStagingDir(project);
  return { project, projectLayout, projectRoot, root, stagingDir, write };
}

test("the review lists each env file that git leaves behind, with a copy of its own", async () => {
  const { project, projectLayout, projectRoot, root, stagingDir, write } = await createScannedProject();
  write({
    "shop/api/.env": "A=1\n",
    "shop/api/._mac.env": "\0\u0005\u0016\u0007\0\u0002\0\0",
    "shop/api/lib/lib.env": "",
    "shop/api/open.txt": "",
    "shop/.env": "C=1\n",
    "shop/infra/.env": "",
    "bank/.env": "",
    "home/own.env": "B=1\n",
    "home/.env": "",
  });
  symlinkSync("../../home/.env", join(projectRoot, "api/link.env"));
  symlinkSync("../../home", join(projectRoot, "api/home"));
  symlinkSync("../bank", join(projectRoot, "notes"));
  const ways = ["api/./.env", join(projectRoot, "api/.env")];
  const useless = [
    ...[
      "api/known.txt",
      "api/open.txt",
      "notes/.env",
      "infra/.env",
      "~/.env",
      join(root, "home/.env"),
      "../home/.env",
      "api/gone.env",
    ],
    ...["api/home/own.env", "api/._mac.env", "web/../../home/.env", "", "shop/.env"],
  ];
  const envFiles = [
    { path: " api/.env ", name: " ", usage: "The API" },
    ...[...ways, ...useless, ".env", "api/link.env", "api/lib/lib.env"].map((path) => ({ path })),
    { path: "~/own.env", source: "user" as const },
  ];
  const userEnvFiles = [
    { path: join(root, "home/own.env"), name: "own", usage: " " },
    { path: "api/.env" },
    { path: "~/gone.env" },
  ];
  const enrich = () =>
    enrichSetupPlanEnvFiles({
      ...project,
      projectLayout: { ...projectLayout, selectedProjectRootEntryRelPaths: [".env", "notes"] },
      setupPlan: createTestSetupPlan({ agentInstructions: "Kept.", envFiles }),
      userEnvFiles,
    });

  const plan = await enrich();
  const id = expect.stringMatching(/^[0-9a-f]{32}$/);
  expect(plan).toEqual({
    ...createTestSetupPlan({ agentInstructions: "Kept." }),
    envFiles: [
      { id, name: ".env", path: " api/.env ", source: "agent", scope: "repo", usage: "The API" },
      { id, name: ".env", path: ".env", source: "agent", scope: "repo", usage: null },
      { id, name: "link.env", path: "api/link.env", source: "agent", scope: "repo", usage: null },
      { id, name: "lib.env", path: "api/lib/lib.env", source: "agent", scope: "repo", usage: null },
      { id, name: "own", path: join(root, "home/own.env"), source: "user", scope: "external", usage: null },
    ],
  });
  expect(readdirSync(stagingDir)).toHaveLength(5);

  const copy = { id: plan.envFiles[0]!.id!, kind: "env" as const, stagingDir };
  await writeEditableSetupFileContents({ ...copy, content: "A=2\n" });
  expect(await enrich()).toEqual(plan);
  expect(await readEditableSetupFileContents(copy)).toBe("A=2\n");
});

test("shell start-up files are added if the scan looked beyond the project", async () => {
  const { project, projectLayout, root, stagingDir, write } = await createScannedProject();
  write({ "home/.bashrc": "alias ll='ls -l'\n", "home/dotfiles/zshrc": "setopt autocd\n" });
  symlinkSync("dotfiles/zshrc", join(root, "home/.zshrc"));
  const config = (path: string) => ({ path, name: path, description: "" });
  const setupPlan = createTestSetupPlan({ externalConfigs: ["~/.npmrc", "~/.bashrc", "../.bashrc"].map(config) });
  const enrich = (fields: Partial<Parameters<typeof enrichSetupPlanShellRcFiles>[0]> = {}): Promise<SetupPlan> =>
    enrichSetupPlanShellRcFiles({
      ...project,
      externalConfigScanState: { status: "reviewable", skippedAt: null },
      projectLayout,
      scanFocus: "project_with_local_config",
      setupPlan,
      ...fields,
    });

  expect(await enrich({ scanFocus: "project_only" })).toBe(setupPlan);
  expect(await enrich({ externalConfigScanState: { status: "running", skippedAt: null } })).toBe(setupPlan);
  expect(await enrich({ externalConfigScanState: { status: "reviewable", skippedAt: "now" } })).toBe(setupPlan);
  const { externalConfigs } = await enrich();
  expect(externalConfigs.map(({ name, shellRc }) => [name, shellRc?.shell])).toEqual([
    [".bashrc", "bash"],
    [".zshrc", "zsh"],
    ["~/.npmrc", undefined],
    ["../.bashrc", undefined],
  ]);
  const { stagingId } = externalConfigs[1]!.shellRc!;
  expect(await readEditableSetupFileContents({ id: stagingId, kind: "shell_rc", stagingDir })).toBe("setopt autocd\n");
});
