/*
 * Takes a person's Git setup all the way from their computer to a machine, then commits, tags and
 * connects there with real programs. The first half creates two repositories that sign, one by
 * OpenPGP and one by SSH, and stages keys and settings in a bundle. The second half installs that
 * bundle in another home folder inside the first. A third repository, created only after the
 * installation, shows what the global settings do by themselves.
 */
import { appendFileSync, cpSync, mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { copyGlobalGitConfig } from "@orvane/init-prep/bundle/copy-global-git-config";
import { ensureForgebayAccessPublicKey } from "@orvane/init-prep/bundle/ensure-forgebay-access-public-key";
import { runGit } from "@orvane/init-prep/git/run-command";
import { buildSelectedDesktopGitSigningDecision } from "@orvane/init-prep/git-access/git-signing-decision";
import { stageDesktopGitSigningPayload } from "@orvane/init-prep/git-access/stage-git-signing-payload";
import type { InnerBundleManifest } from "@orvane/init-prep/staging/inner-bundle-manifest";
import { stageRepoSshSetup } from "@orvane/init-prep/staging/stage-repo-ssh-setup";
import { createSigningProject } from "@orvane/init-prep/testing/create-signing-project";
import { startGitHost } from "@orvane/init-prep/testing/start-git-host";
import { expect, test } from "vitest";
import { readBundleFiles } from "./bundle-files.ts";
import { installGitAccess, installGitSettings } from "./install-git-access.ts";

/**
 * Matched against raw commits. A signature is a header after the committer, so in an unsigned
 * commit a blank line follows the committer directly.
 */
const [PGP, SSH, UNSIGNED] = [/^gpgsig .*PGP/m, /^gpgsig .*SSH/m, /^committer .*\n\n/m];
// Signs all commits and tags: the last `gpgsign` counts. The signing program, `false`, always fails.
const SIGNS_ALL = `[commit]\n\tgpgsign = false\n\tgpgsign\n[tag]\n\tgpgsign\n[gpg]\n\tprogram = false\n[gpg "ssh"]\n\tprogram = false\n`;

// The marks are for the repositories "pgp", "ssh" and "new", in this order. With SIGNS_ALL, "new"
// has no profile of its own and gets a key through the global settings, here the OpenPGP one.
// Without any keys, signing is turned off globally and in both copied repositories.
test.each([
  ["signs where the person does", "create", "", [PGP, SSH, UNSIGNED]],
  ["signs everywhere if the person does", "create", SIGNS_ALL, [PGP, SSH, PGP]],
  ["commits unsigned if the person's keys stay behind", "skip", SIGNS_ALL, [UNSIGNED, UNSIGNED, UNSIGNED]],
] as const)("git on a machine reaches the person's hosts and %s", async (_name, mode, settings, marks) => {
  const project = createSigningProject();
  const { env, homeDir, layout, root } = project;
  const gitHost = await startGitHost();
  // As the signing programs in SIGNS_ALL always fail, a commit can only succeed if the
  // installation has replaced them or turned signing off.
  appendFileSync(join(homeDir, ".gitconfig"), settings);
  const signs = { "commit.gpgsign": "true" };
  project.addOpenPgpKey("Mira <mira@example.com>");
  project.addRepo("pgp", signs);
  project.addRepo("ssh", { ...signs, "gpg.format": "ssh", "user.signingkey": project.addSshKey("own") });

  const accountScope = { accountKey: "a".repeat(64) };
  const stagingRoot = join(homeDir, "bundle");
  mkdirSync(stagingRoot);
  const context = { accountScope, env, homeDir };
  const gitSigningSetup = await stageDesktopGitSigningPayload({
    ...context,
    gitSigningSetup: await buildSelectedDesktopGitSigningDecision({
      ...{ ...context, copyConfirmed: false, mode, previousDecision: null, projectLayout: layout },
    }),
    stagingRoot,
  });
  // Makes installGitAccess point the origin of both repositories at the Git host, so that
  // `ls-remote` has something to reach by SSH.
  const access = {
    status: "enabled",
    convertHttpsOriginToSsh: true,
    sshRemoteUrl: gitHost.resolveUrl(join(root, "pgp")),
  };
  const { repoSshSetup } = await stageRepoSshSetup({ ...context, repoSshSetup: access as never, stagingRoot });
  // The host must know the staged key before the machine connects with it.
  gitHost.authorize(readFileSync(join(stagingRoot, repoSshSetup.publicKeyPath!), "utf8"));
  await copyGlobalGitConfig({ homeDir, stagingRoot });
  await ensureForgebayAccessPublicKey({ accountScope, homeDir, stagingRoot });

  // Short, since GnuPG has its sockets in this folder, and a socket's path can't be long.
  const machineHome = join(homeDir, "m");
  const bundle = readBundleFiles(stagingRoot);
  // The order counts: settings first, then the copied repositories, then the access, which runs
  // git inside each of them.
  await installGitSettings(bundle, machineHome);
  const projectRepos = ["pgp", "ssh"].map((relPath) => {
    cpSync(join(root, relPath), join(machineHome, relPath), { recursive: true });
    return { relPath, repoSshSetup: access };
  });
  const manifest = {
    forgebayAccessPublicKeyPath: "ssh/forgebay-access.pub",
    gitSigningSetup,
    projectRepos,
    repoSshSetup,
  };
  await installGitAccess({
    ...{ bundle, homeDir: machineHome, projectRoot: machineHome },
    manifest: manifest as unknown as InnerBundleManifest,
  });
  // Fails if the stages above put something into the bundle that neither installer has taken.
  bundle.assertAllTaken();

  const machineEnv = { HOME: machineHome, PATH: gitHost.PATH };
  await runGit(machineHome, ["init", "--quiet", "new"], { env: machineEnv });
  for (const [index, name] of ["pgp", "ssh", "new"].entries()) {
    const git = (...args: string[]) => runGit(join(machineHome, name), args, { env: machineEnv });
    await git("commit", "--quiet", "--allow-empty", "--message=On the machine");
    // A message makes this an annotated tag, which `tag.gpgsign` would have signed. Only its
    // success is checked, not its signature.
    await git("tag", "--message=First release", "v1");
    expect(await git("cat-file", "commit", "HEAD")).toMatch(marks[index]!);
    // The new repository has no remote to ask.
    if (name !== "new") await git("ls-remote");
  }
});
