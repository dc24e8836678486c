import { linkSync, mkdirSync, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { buildExplicitSetupFilePlan, type ExplicitSetupFile } from "./build-explicit-setup-file-plan.ts";
import { resolveSetupArtifactSource } from "./setup-artifact-source.ts";

function createProject() {
  const { root, write } = createTestProject();
  write({ "home/.zshrc": "zsh", "home/.profile": "profile", "shop/.env": "A=1\n", "edited.env": "A=2\n" });
  mkdirSync(join(root, "shop/certs"));
  const stagingDir = join(root, "copies");
  const build = (...files: ExplicitSetupFile[]) =>
    buildExplicitSetupFilePlan({
      files,
      homeDir: join(root, "home"),
      projectRoot: join(root, "shop"),
      resolveSource: resolveSetupArtifactSource,
      setupPlan: createTestSetupPlan({ agentInstructions: "Kept.", envFiles: [{ path: "old.env" }] }),
      stagingDir,
    });
  return { build, root, stagingDir };
}

test("the given files replace all others in the plan, and those that the person may edit are copied", async () => {
  const { build, root, stagingDir } = createProject();
  const from = join(root, "edited.env");
  const plan = await build(
    { path: ".env", category: "env", from },
    { path: "~/.zshrc", category: "external" },
    { path: "~/.profile", category: "external", name: "Profile", note: "PATH" },
    { path: "certs", category: "secret" },
    { path: ".env", category: "artifact", from },
  );
  const id = expect.stringMatching(/^[0-9a-f]{32}$/);
  expect(plan).toEqual({
    ...createTestSetupPlan({ agentInstructions: "Kept." }),
    envFiles: [{ id, name: ".env", path: ".env", source: "user", scope: "repo" }],
    externalConfigs: [
      { name: ".zshrc", path: "~/.zshrc", description: "", shellRc: { shell: "zsh", stagingId: id } },
      { name: "Profile", path: "~/.profile", description: "PATH" },
    ],
    secretFiles: [{ name: "certs", path: "certs", description: "" }],
    extraArtifacts: [{ name: ".env", path: ".env", description: "", stagedFileId: id }],
  });
  const env = join(stagingDir, `${plan.envFiles[0]!.id}.env`);
  expect([readFileSync(env, "utf8"), statSync(env).mode & 0o777]).toEqual(["A=2\n", 0o600]);
  expect(readdirSync(stagingDir)).toHaveLength(3);
  // A new copy doesn't overwrite the old file, which a bundle may be reading. The link shows that it stays whole.
  linkSync(env, join(root, "read.env"));
  await build({ path: ".env", category: "env" });
  expect([env, join(root, "read.env")].map((path) => readFileSync(path, "utf8"))).toEqual(["A=1\n", "A=2\n"]);
  expect(await build()).toEqual(createTestSetupPlan({ agentInstructions: "Kept." }));
});

test.each<[string, ExplicitSetupFile]>([
  ["Select a regular file for certs.", { path: "certs", category: "env" }],
  ["Select a regular file for .env.", { path: ".env", category: "secret", from: "/" }],
  ["Unsafe setup artifact path: a/../../b", { path: "a/../../b", category: "secret" }],
  ["Unknown setup file category: config", { path: ".env", category: "config" as never }],
  ["ENOENT", { path: "gone", category: "secret" }],
])("refuses a file that can't be used: %s", async (message, file) => {
  await expect(createProject().build(file)).rejects.toThrow(message);
});
