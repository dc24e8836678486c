/*
 * Installs small bundles with installSetupFiles and checks where the files end up, or with which
 * message a bundle is refused. Each test goes through `install`, which stages three files, lets
 * the test spoil them, and only then writes the manifest and reads the bundle. A fault can thus
 * lie in the manifest, in the bundle's files or in the project's folders.
 */
import { existsSync, readFileSync, symlinkSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { StagedSetupArtifact } from "@orvane/init-prep/bundle/copy-setup-artifacts";
import type { RemoteSetupPlan } from "@orvane/init-prep/staging/build-remote-setup-plan";
import { createTestProject } from "@orvane/init-prep/testing/create-test-project";
import { expect, test } from "vitest";
import { readBundleFiles } from "./bundle-files.ts";
import { installSetupFiles } from "./install-setup-files.ts";

/**
 * "api/left-out" is never staged, yet the installation succeeds: extra artifacts aren't required,
 * whereas a path in the other three lists must be in the bundle.
 */
const PLAN = {
  envFiles: [{ path: "api/.env", name: null, usage: null }],
  secretFiles: [{ path: "~/.npmrc", description: "" }],
  externalConfigs: [{ path: "/home/mira/.bashrc", name: null, description: "", shellRc: { shell: "bash" } }],
  extraArtifacts: [{ path: "api/left-out", description: "" }],
} as unknown as RemoteSetupPlan;

/** Installs a bundle with the plan's files. The content of each file is its path in the bundle. */
async function install(spoil: (artifacts: StagedSetupArtifact[], root: string) => void = () => {}) {
  const { root, write } = createTestProject();
  // Files inside the project have a target path and others a staged place, never both. The size is
  // right because the content is the ASCII path itself: "env" has 3 bytes.
  const stage = (sourcePath: string, bundledPath: string, targetPath: string | null) => {
    write({ [`bundle/${bundledPath}`]: bundledPath });
    const stagedExternalPath = targetPath ? null : `.forgebay/staged-external/${bundledPath}`;
    return { sourcePath, bundledPath, targetPath, stagedExternalPath, sizeBytes: bundledPath.length };
  };
  const artifacts = [
    stage("api/.env", "env", "api/.env"),
    stage("~/.npmrc", "npmrc", null),
    stage("/home/mira/.bashrc", "bashrc", null),
  ] as StagedSetupArtifact[];
  // Creates the project's folder and one outside of the home folder, which a link can lead to.
  write({ "home/app/README.md": "", "outside/README.md": "" });
  // Must come before the manifest is written, or changes to the artifacts would have no effect.
  spoil(artifacts, root);
  write({ "bundle/artifacts.json": JSON.stringify({ artifacts }) });
  const bundle = readBundleFiles(join(root, "bundle"));
  const homeDir = join(root, "home");
  await installSetupFiles({
    bundle,
    homeDir,
    manifest: { setupArtifactsManifestPath: "artifacts.json" },
    plan: PLAN,
    projectRoot: join(homeDir, "app"),
  });
  // Finds the stray file "id", which installSetupFiles itself doesn't notice.
  bundle.assertAllTaken();
  return homeDir;
}

test("the plan's files lie where programs look for them", async () => {
  const homeDir = await install();
  // "~/.npmrc" loses its "~/", while the name of ".bashrc" comes from the shell "bash", not from
  // the person's absolute path.
  const places = { "app/api/.env": "env", ".npmrc": "npmrc", ".bashrc": "bashrc" };
  for (const [path, text] of Object.entries(places)) expect(readFileSync(join(homeDir, path), "utf8")).toBe(text);
  // A file from outside the project is also kept at its staged place, besides the one where
  // programs look.
  expect(existsSync(join(homeDir, ".forgebay/staged-external/npmrc"))).toBe(true);
});

// In the last case, "app/api" really is "outside", so the folder for "api/.env" isn't in the home
// folder and nothing is copied there. In the first, "npmrc" also remains untaken in the bundle,
// but the check against the plan comes earlier and gives the message.
test.each<[fault: string, spoil: Parameters<typeof install>[0]]>([
  ['The plan names "~/.npmrc", and the bundle doesn\'t have it.', (artifacts) => artifacts.splice(1, 1)],
  ['The bundle has no "gone", which a manifest names.', ([first]) => Object.assign(first!, { bundledPath: "gone" })],
  ['The bundle has no "../x", which a manifest names.', ([first]) => Object.assign(first!, { bundledPath: "../x" })],
  ['"env" has 3 bytes in the bundle, and 4 in its manifest.', ([first]) => Object.assign(first!, { sizeBytes: 4 })],
  ['No manifest names what the bundle has at "id".', (_, root) => writeFileSync(join(root, "bundle/id"), "")],
  [
    '"api/.env" lies behind a link that leads out of the project.',
    (_, root) => symlinkSync(join(root, "outside"), join(root, "home/app/api")),
  ],
])("a machine refuses a bundle: %s", async (fault, spoil) => {
  await expect(install(spoil)).rejects.toThrow(fault);
});
