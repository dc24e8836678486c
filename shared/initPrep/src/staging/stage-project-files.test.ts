import { readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { claimDesktopProjectLayout } from "../project/project-layout.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { stageProjectFiles } from "./stage-project-files.ts";

/** Files that the person has unticked in the review. Each contains a secret that names its path. */
const UNTICKED = [
  "api/added.pem",
  "api/changed.yml",
  "api/data/.env",
  "api/data/private",
  "api/lib/changed.c",
  "api/model.bin",
  "api/new.pem",
  "api/staged.yml",
  "certs/production.pem",
  "notes/key.pem",
  "root.pem",
  "web/added.json",
  "web/new.json",
];
const TICKED = ["api/data", "api/data/private/sample.csv", "certs", "notes/plan.txt"];

test("unticked files don't travel in any form, and all others do", async () => {
  const { createRepo, git, root, write } = createTestProject();
  const projectRoot = join(root, "shop");
  const writeSecrets = (...paths: string[]) =>
    write(Object.fromEntries(paths.map((path) => [join("shop", path), `secret of ${path}\n`])));
  createRepo("lib", { "changed.c": "", "other.c": "" });
  createRepo("shop/api", {
    ".gitattributes": "*.bin filter=lfs\n",
    ".gitignore": "/data\n",
    ...{ "changed.yml": "", "model.bin": "", "other.yml": "", "staged.yml": "" },
  });
  git("shop/api", "-c", "protocol.file.allow=always", "submodule", "--quiet", "add", `${root}/lib`, "lib");
  git("shop/api", "commit", "--quiet", "--message=Second");
  git("shop", "init", "--quiet", "web");
  writeSecrets("api/added.pem", "api/staged.yml", "web/added.json");
  git("shop/api", "add", "added.pem", "staged.yml");
  git("shop/web", "add", "added.json");
  writeSecrets("api/changed.yml", "api/data/.env", "api/data/private/1.csv", "api/lib/changed.c", "api/model.bin");
  writeSecrets("api/new.pem", "certs/production.pem", "notes/key.pem", "root.pem", "web/new.json");
  writeSecrets("api/data/excluded/1.csv", "api/data/excluded/2.csv");
  const others = ["api/data/1.csv", "api/data/private/sample.csv", "api/lib/other.c", "api/new.txt", "api/other.yml"];
  others.push(
    "web/zshrc",
    "certs/local.pem",
    "notes/build/report.txt",
    "notes/other.txt",
    "notes/plan.txt",
    "web/new.txt",
  );
  write(Object.fromEntries(others.map((path) => [join("shop", path), `content of ${path}\n`])));
  // Scans may name files by another path of the same folder.
  symlinkSync(projectRoot, join(root, "work"));
  write({ "home/.profile": "" });
  symlinkSync("../shop/web/zshrc", join(root, "home/.zshrc"));

  const stagingRoot = join(root, "bundle");
  const toEntries = (paths: readonly string[]) => paths.map((path) => ({ path, description: "" }));
  await stageProjectFiles({
    accountScope: null,
    homeDir: join(root, "home"),
    repo: { folderName: "shop", origin: null, projectId: "shop-1" },
    projectLayout: await claimDesktopProjectLayout({ projectId: "shop-1", repoRoot: projectRoot }),
    approvedSetupPlan: createTestSetupPlan({
      secretFiles: toEntries(TICKED),
      // In a folder beside the repositories, build output stays here unless the plan names it.
      extraArtifacts: toEntries(["notes/build"]),
    }),
    reviewedSetupPlan: createTestSetupPlan({
      secretFiles: toEntries([...TICKED, "../elsewhere"]),
      extraArtifacts: toEntries(UNTICKED.map((path, index) => (index % 2 ? path : join(root, "work", path)))),
      externalConfigs: [{ path: "~/.zshrc", description: "", shellRc: { shell: "zsh", stagingId: "00000001" } }],
    }),
    dirtyWorktree: { copyLocalChanges: true, copyUntrackedIndependently: false },
    includeUntrackedArchives: true,
    ...{ agentConfig: null, agentConfigSelection: null, agentThreadHistory: null, agentThreadHistorySelection: null },
    ...{ gitSigningEnv: {}, gitSigningSetup: null, repoSshSetup: null },
    untrackedExclusions: { version: 1, excludedPaths: ["api/data/excluded/"] },
    selectedAgents: { codex: false, claudeCode: false },
    stagingRoot,
  });

  const entries = readdirSync(stagingRoot, { recursive: true, withFileTypes: true }).filter((entry) => entry.isFile());
  const staged = entries.map((entry) => readFileSync(join(entry.parentPath, entry.name), "latin1")).join("\n");
  const find = (pattern: RegExp) => [...new Set(Array.from(staged.matchAll(pattern), ([, path]) => path))].sort();
  expect(find(/secret of (.*)/g)).toEqual([]);
  expect(find(/content of (.*)/g)).toEqual(others.sort());
});
