import { lstatSync, readdirSync, readFileSync, symlinkSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import type { SetupPlan } from "../plan/setup-plan.ts";
import { createTestProject } from "../testing/create-test-project.ts";
import { createTestSetupPlan } from "../testing/create-test-setup-plan.ts";
import { copySetupArtifacts, type SetupArtifactsManifest, wrapSetupArtifactCopyError } from "./copy-setup-artifacts.ts";
import { collectRepoScopedSetupArtifactPaths } from "./list-setup-artifacts.ts";
import { createProjectPayloadOwnership } from "./payload-ownership.ts";

function createApprovedProject(fields: Partial<SetupPlan>, ownedPaths: readonly string[] = []) {
  const { createRepo, root, write } = createTestProject();
  const projectPayloadOwnership = createProjectPayloadOwnership();
  for (const path of ownedPaths) projectPayloadOwnership.add(path);
  const place = { homeDir: join(root, "home"), plan: createTestSetupPlan(fields), projectRoot: join(root, "shop") };
  const stagingRoot = join(root, "staging");
  const projectLayout = { ...place, repos: [{ repoRoot: place.projectRoot }], selectedProjectRootEntryRelPaths: [] };
  const staging = {
    ...place,
    envStagingDir: join(root, "copies"),
    projectLayout,
    projectPayloadOwnership,
    stagingRoot,
  };
  return {
    createRepo,
    collect: () => collectRepoScopedSetupArtifactPaths(place),
    copy: () => copySetupArtifacts(staging),
    place,
    projectLayout,
    read: (path: string) => readFileSync(join(stagingRoot, path), "utf8"),
    stagingRoot,
    write,
  };
}

const entry = (path: string, fields: object = {}) => ({ path, description: "", ...fields });

test("the bundle has each approved file once, as the person edited it, and says where it goes", async () => {
  const { collect, copy, place, read, stagingRoot, write } = createApprovedProject(
    {
      envFiles: [{ path: "./api/.env", name: "The API's", id: " 00000001 " }],
      secretFiles: [entry("certs/"), entry("~/a/key.pem"), entry("~/b/key.pem", { name: "key.pem" })],
      externalConfigs: [
        entry("~/.zshrc", { name: ".zshrc", shellRc: { shell: "zsh", stagingId: "00000002" } }),
        entry("/etc/..", { name: "..", stagedFileId: "00000003" }),
      ],
      extraArtifacts: [entry("data"), entry("seed"), entry("chosen", { stagedFileId: "00000003" })],
    },
    ["data/known.csv", "seed"],
  );
  write({
    "shop/api/.env": "A=1\n",
    "shop/certs/dev.pem": "dev",
    "shop/data/known.csv": "known",
    "shop/data/local.csv": "local",
    "shop/seed/all.sql": "all",
    "home/a/README.md": "",
    "home/dotfiles/key": "key a",
    "home/b/key.pem": "key b",
    "copies/00000001.env": "A=2\n",
    "copies/00000002.shellrc": "",
    "copies/00000003.file": "chosen",
  });
  symlinkSync("/gone", join(place.projectRoot, "certs/away"));
  symlinkSync("../dotfiles/key", join(place.homeDir, "a/key.pem"));

  expect(collect()).toEqual(["api/.env", "certs", "chosen"]);
  const { inventoryAccumulator, manifestPath, sizeBytes } = await copy();
  const { artifacts }: SetupArtifactsManifest = JSON.parse(readFileSync(manifestPath, "utf8"));
  expect(
    artifacts.map((artifact) => [artifact.bundledPath, artifact.targetPath ?? artifact.stagedExternalPath]),
  ).toEqual([
    ["setup/artifacts/env_file/The-API-s/api/.env", "./api/.env"],
    ["setup/artifacts/secret_file/certs/certs", "certs/"],
    ["setup/artifacts/secret_file/2-key.pem/key.pem", ".forgebay/staged-external/secret_file/2-key.pem/key.pem"],
    ["setup/artifacts/secret_file/3-key.pem/key.pem", ".forgebay/staged-external/secret_file/3-key.pem/key.pem"],
    ["setup/artifacts/external_config/4-.zshrc/.zshrc", ".forgebay/staged-external/external_config/4-.zshrc/.zshrc"],
    ["setup/artifacts/external_config/5-item/item", ".forgebay/staged-external/external_config/5-item/item"],
    ["setup/artifacts/extra_artifact/data/data", "data"],
    ["setup/artifacts/extra_artifact/chosen/chosen", "chosen"],
  ]);
  expect(
    artifacts.slice(0, 3).map(({ bundledPath }) => read(bundledPath.replace("certs/certs", "$&/dev.pem"))),
  ).toEqual(["A=2\n", "dev", "key a"]);
  expect(readdirSync(join(stagingRoot, "setup/artifacts/extra_artifact/data/data"))).toEqual(["local.csv"]);
  expect(sizeBytes).toBe(artifacts.reduce((sum, artifact) => sum + artifact.sizeBytes, 0));
  expect(inventoryAccumulator.toInventoryCategory()).toMatchObject({ totalFileCount: 8, totalSizeBytes: sizeBytes });
});

test("a link travels as the file that it leads to, unless git tracks the link itself", async () => {
  const secretFiles = [entry("own.pem"), entry("tracked.pem")];
  const { copy, createRepo, place, stagingRoot, write } = createApprovedProject({ secretFiles });
  write({ "shop/.gitignore": "own.pem\n", "keys/key": "secret" });
  for (const { path } of secretFiles) symlinkSync("../keys/key", join(place.projectRoot, path));
  createRepo("shop", {});
  await copy();
  const read = (path: string) => lstatSync(join(stagingRoot, "setup/artifacts/secret_file", path, path));
  expect(secretFiles.map(({ path }) => read(path).isSymbolicLink())).toEqual([false, true]);
});

test("no artifact is written through a link that came with another artifact", async () => {
  const fields = { secretFiles: [entry("keys", { name: "1-all" }), entry("~/keys", { name: "all" })] };
  const { copy, place, write } = createApprovedProject(fields);
  write({ "shop/keys/a": "", "home/keys/key": "new", "home/.profile": "kept" });
  symlinkSync(join(place.homeDir, ".profile"), join(place.projectRoot, "keys/key"));
  await expect(copy()).rejects.toThrow('artifact "~/keys" into');
  expect(readFileSync(join(place.homeDir, ".profile"), "utf8")).toBe("kept");
});

test.each(["deploy/key", "~/work/deploy/key"])("%s isn't copied when a link leads out of the project", async (path) => {
  const { copy, place, write } = createApprovedProject({ secretFiles: [entry(path)] });
  write({ "shop/README.md": "", "home/keys/key": "secret" });
  symlinkSync("../home/keys", join(place.projectRoot, "deploy"));
  symlinkSync(place.projectRoot, join(place.homeDir, "work"));
  await expect(copy()).rejects.toThrow("lies elsewhere");
});

test("the error names the artifact that can't be copied", async () => {
  const copy = (fields: Partial<SetupPlan>) => createApprovedProject(fields).copy();
  await expect(copy({ envFiles: [{ path: ".env", id: "00000001" }] })).rejects.toThrow(
    'Unable to copy selected setup artifact ".env" into the desktop init bundle: The selected setup file copy is missing. Select the file again before preparing the upload.',
  );
  await expect(copy({ envFiles: [{ path: ".env", id: "../00000001" }] })).rejects.toThrow(
    "Invalid editable setup file",
  );
  await expect(copy({ secretFiles: [entry("gone.pem")] })).rejects.toThrow('artifact "gone.pem" into');
  const renamed = createApprovedProject({ envFiles: [{ path: "web/.env", id: "00000001" }] });
  renamed.write({ "copies/00000001.env": "", "shop/site/.env": "" });
  renamed.projectLayout.repos = [{ repoRoot: join(renamed.place.projectRoot, "site") }];
  await expect(renamed.copy()).rejects.toThrow('artifact "web/.env" into');
  for (const path of ["..", "a/../../b", "", " "]) {
    const { collect, copy } = createApprovedProject({ secretFiles: [entry(path)] });
    await expect(copy()).rejects.toThrow(new Error(`Unsafe setup artifact path: ${path}`));
    expect(collect).toThrow(`Unsafe setup artifact path: ${path}`);
  }
  const told = { desktopInitErrorCode: "full", retryable: false, userMessage: "No space.", token: "secret" };
  const error = Object.assign(new Error("ENOSPC"), told, { desktopInitErrorReason: 1 });
  expect({ ...wrapSetupArtifactCopyError({ entryPath: "a", error }) }).toEqual({
    desktopInitErrorCode: "full",
    retryable: false,
    userMessage: "No space.",
  });
});
