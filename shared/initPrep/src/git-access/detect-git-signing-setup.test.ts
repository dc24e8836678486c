/*
 * Tests the detection of signing setups with real git repositories and GnuPG keys in a temporary
 * project. Each test adds repositories with certain settings, runs the detection and compares the
 * plan, often more than once as the project grows. The expected lists follow the order in which
 * the repositories were added, so a new `addRepo` call changes them.
 */
import { rmSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSigningProject } from "../testing/create-signing-project.ts";
import { detectDesktopGitSigningSetup } from "./detect-git-signing-setup.ts";

/**
 * Git also accepts `yes` as a true value, so comparing the raw setting with `true` would miss it.
 */
const SIGNED = { "commit.gpgsign": "yes" };
/**
 * The blanks and capitals check that the format is normalized before it is compared.
 */
const BY_SSH = { ...SIGNED, "gpg.format": " SSH " };

test("detects for each repository whether and how its commits are signed", async () => {
  const { addRepo, env, homeDir, layout } = createSigningProject();
  const detect = () => detectDesktopGitSigningSetup({ env, homeDir, projectLayout: layout });
  addRepo("plain");
  expect(await detect()).toMatchObject({
    status: "not_configured",
    profiles: [],
    copyAvailable: false,
    warnings: ["some_repos_unsigned"],
    remoteInstall: { configScope: "none", unsignedRepoRelPaths: ["plain"] },
  });
  // The address has mixed case, yet the `noreply_email` warning is expected, even for a repository
  // that is out of scope.
  addRepo("x509", { ...SIGNED, "gpg.format": "X509", "user.email": "1+mira@Users.NoReply.GitHub.com" });
  // An empty name has to count as a missing one.
  addRepo("nameless", { ...SIGNED, "user.name": "" });
  addRepo("keyless", BY_SSH);
  addRepo("unknown", { ...SIGNED, "user.signingkey": "0xABCDEF12" });
  const plan = await detect();
  expect(plan.repos.map(({ status, reason }) => [status, reason])).toEqual([
    ["unsigned", null],
    ["out_of_scope", "unsupported_git_signing_format"],
    ["incomplete", "missing_user_name"],
    ["incomplete", "missing_signing_key"],
    ["incomplete", "missing_openpgp_secret_key"],
  ]);
  expect(plan).toMatchObject({
    status: "incomplete",
    warnings: ["noreply_email", "some_repos_unsigned", "some_repos_incomplete", "some_repos_out_of_scope"],
  });
  // Git can't read `perhaps` as a boolean and exits with 128. The whole detection then fails,
  // instead of treating the repository as unsigned.
  addRepo("broken", { "commit.gpgsign": "perhaps" });
  await expect(detect()).rejects.toThrow("git config commit.gpgsign failed with exit code 128");
});

test("finds a signing subkey, even if its primary key is missing and an older key has expired", async () => {
  const { addOpenPgpKey, addRepo, env, homeDir, layout, run } = createSigningProject();
  const withoutPassphrase = ["--batch", "--yes", "--pinentry-mode", "loopback", "--passphrase", ""];
  // This key was made in 2020 for one year and has the same address as the next one. If expired
  // keys counted, repository `a` would be ambiguous.
  run(
    "gpg",
    ...withoutPassphrase,
    "--faked-system-time",
    "20200101T000000",
    "--quick-generate-key",
    "mira@example.com",
    "ed25519",
    "sign",
    "1y",
  );
  const key = addOpenPgpKey("Mira <mira@example.com>");
  run("gpg", ...withoutPassphrase, "--quick-add-key", key, "ed25519", "sign", "never");
  const listing = run("gpg", "--with-colons", "--list-secret-keys", key);
  // The first `grp` record holds the keygrip of the primary key, which is also the name of its
  // file. Deleting that file leaves only the subkey able to sign.
  rmSync(join(env.GNUPGHOME!, "private-keys-v1.d", `${/^grp:+(\w+)/m.exec(listing)![1]}.key`));
  const subkey = /^ssb.*\nfpr:+(\w+)/m.exec(listing)![1]!;

  addRepo("a", SIGNED);
  // Writes the fingerprint in groups of four with a space after each, then `!`, which tells gpg to
  // use exactly this subkey.
  addRepo("b", { ...SIGNED, "user.signingkey": `${subkey.replace(/.{4}/g, "$& ")}!` });
  const { profiles, repos } = await detectDesktopGitSigningSetup({ env, homeDir, projectLayout: layout });
  expect(repos.map(({ reason }) => reason)).toEqual([null, null]);
  // Both profiles show the primary key's fingerprint, although `b` names the subkey.
  expect(
    profiles.map(({ copyAvailability, publicKeyFingerprint }) => [copyAvailability.available, publicKeyFingerprint]),
  ).toEqual([
    [true, key],
    [true, key],
  ]);
});

test("OpenPGP keys on disk can be copied, and a passphrase is detected even if gpg-agent remembers it", async () => {
  const { addOpenPgpKey, addRepo, env, homeDir, layout, run } = createSigningProject();
  const open = addOpenPgpKey("Mira <mira@example.com>");
  const locked = addOpenPgpKey("Work: Mira <work@example.com>", "secret");
  const withPassphrase = ["--batch", "--pinentry-mode", "loopback", "--passphrase", "secret", "--local-user", locked];
  // Signing once lets gpg-agent remember the passphrase, so a check that merely tries to sign
  // would wrongly find the key open.
  run("gpg", ...withPassphrase, "--output", join(homeDir, "signature"), "--detach-sign", join(homeDir, ".gitconfig"));
  const detect = () => detectDesktopGitSigningSetup({ env, homeDir, projectLayout: layout });

  addRepo("a", SIGNED);
  addRepo("b", SIGNED);
  const shared = await detect();
  expect(shared).toMatchObject({ status: "ready", copyAvailable: true, remoteInstall: { configScope: "global" } });
  // The two repositories sign with the same key and identity, so they share a profile.
  expect(shared.profiles).toHaveLength(1);

  addRepo("c", { ...SIGNED, "user.signingkey": `0x${locked.slice(-8).toLowerCase()}!` });
  addRepo("d", { ...SIGNED, "user.signingkey": "work: mira" });
  // Both keys have an address at `example.com`, so this selector can't decide between them.
  addRepo("e", { ...SIGNED, "user.signingkey": "example.com" });
  const { profiles, remoteInstall, repos } = await detect();
  expect(repos.map(({ reason }) => reason)).toEqual([null, null, null, null, "ambiguous_openpgp_secret_key"]);
  expect(
    profiles.map((profile) => [profile.publicKeyFingerprint, profile.copyAvailability.passphraseProtected]),
  ).toEqual([
    [open, false],
    [locked, true],
    [locked, true],
  ]);
  expect(profiles[0]).toMatchObject({
    signingKey: open,
    publicKeyBlock: expect.stringMatching(/^-----BEGIN PGP PUBLIC/),
    copyAvailability: { available: true, material: "gnupghome", sourcePaths: [env.GNUPGHOME] },
  });
  expect(remoteInstall.configScope).toBe("repo_local");
});
