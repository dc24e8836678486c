import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from "node:fs";
import { join } from "node:path";
import { resolveForgebayDir } from "@orvane/forgebay-core/state-directory";
import { expect, test } from "vitest";
import { createTestProject } from "../testing/create-test-project.ts";
import { copyGlobalGitConfig } from "./copy-global-git-config.ts";
import { directorySize } from "./directory-size.ts";
import { ensureForgebayAccessPublicKey } from "./ensure-forgebay-access-public-key.ts";

test("stages the person's own Git files, without folders, broken links and files over 1 MB", async () => {
  const { root: homeDir, write } = createTestProject();
  const stagingRoot = join(homeDir, "bundle");
  write({
    "dotfiles/gitconfig": "[user]\n",
    ".config/git/config": "x".repeat(1024 ** 2),
    ".config/git/ignore": "x".repeat(1024 ** 2 + 1),
  });
  symlinkSync("dotfiles/gitconfig", join(homeDir, ".gitconfig"));
  symlinkSync("gone", join(homeDir, ".gitignore_global"));
  mkdirSync(join(homeDir, ".config/git/attributes"));

  const folder = join(stagingRoot, "global-git");
  expect(await copyGlobalGitConfig({ homeDir, stagingRoot })).toBe(directorySize(folder));
  expect(readdirSync(folder).sort()).toEqual(["config-git-config", "gitconfig", "manifest.json"]);
  expect(readFileSync(join(folder, "gitconfig"), "utf8")).toBe("[user]\n");
  expect(JSON.parse(readFileSync(join(folder, "manifest.json"), "utf8"))).toEqual({
    version: 1,
    files: [
      { source: join(homeDir, ".gitconfig"), bundledPath: "gitconfig", sizeBytes: 7 },
      { source: join(homeDir, ".config/git/config"), bundledPath: "config-git-config", sizeBytes: 1024 ** 2 },
    ],
  });
});

test("a key doesn't travel if cloned dotfiles have a link to it in place of Git's settings", async () => {
  const { root: homeDir, write } = createTestProject();
  write({ ".ssh/id": "secret" });
  symlinkSync(".ssh/id", join(homeDir, ".gitignore_global"));
  const stagingRoot = join(homeDir, "bundle");
  await copyGlobalGitConfig({ homeDir, stagingRoot });
  expect(readdirSync(join(stagingRoot, "global-git"))).toEqual(["manifest.json"]);
});

test("all machines get the same public key of this computer, even after its file was lost", async () => {
  const { root: homeDir } = createTestProject();
  const keyPath = join(resolveForgebayDir(homeDir), "ssh/mount_ed25519");
  const stage = async (name: string) => {
    const { publicKeyPath, sizeBytes } = await ensureForgebayAccessPublicKey({
      homeDir,
      stagingRoot: join(homeDir, name),
    });
    expect(publicKeyPath).toBe(join(homeDir, name, "ssh/forgebay-access.pub"));
    expect(statSync(publicKeyPath).size).toBe(sizeBytes);
    return readFileSync(publicKeyPath, "utf8");
  };
  const [first, second] = await Promise.all([stage("a"), stage("b")]);
  expect(first).toMatch(/^ssh-ed25519 \S+ forgebay-ssh@.+\n$/);
  expect(second).toBe(first);
  rmSync(`${keyPath}.pub`);
  expect(await stage("c")).toBe(first);

  rmSync(keyPath);
  expect(await stage("d")).not.toBe(first);
  writeFileSync(`${keyPath}.pub`, "\n");
  await expect(stage("e")).rejects.toThrow("Machine access SSH public key is empty.");
  expect(existsSync(join(homeDir, "e"))).toBe(false);
});
