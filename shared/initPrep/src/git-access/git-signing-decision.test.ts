/*
 * Tests how a chosen mode becomes a stored decision, from detection through key creation to the
 * list of public keys. The projects use real git settings and keys, and they change between
 * choices, to show when a stored plan is replaced by a new detection. The tests also cover the
 * choices that must be refused: an unknown mode, a copy without confirmation or without a copyable
 * key, and missing tools.
 */
import { recordGitSigningHostVerification } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import { expect, test } from "vitest";
import { createSigningProject, type SigningProject } from "../testing/create-signing-project.ts";
import { detectDesktopGitSigningSetup } from "./detect-git-signing-setup.ts";
import {
  buildSelectedDesktopGitSigningDecision,
  createDesktopGitSigningDecisionFromPlan,
  type GitSigningDecision,
} from "./git-signing-decision.ts";

const SIGNED = { "commit.gpgsign": "true" };
const BY_SSH = { ...SIGNED, "gpg.format": "ssh" };
const accountScope = { accountKey: "a".repeat(64) };

/**
 * The returned function takes any string as the mode, so that invalid ones can be tested. It keeps
 * the project's own `layout`, so repositories added later are seen too.
 */
function createChooser({ env, homeDir, layout }: SigningProject) {
  const context = { accountScope, env, homeDir, projectLayout: layout };
  return (mode: string, previousDecision: GitSigningDecision | null = null, copyConfirmed = false) =>
    buildSelectedDesktopGitSigningDecision({ ...context, copyConfirmed, mode, previousDecision });
}

test("new keys sign for every repository, and are registered once on each host", async () => {
  const project = createSigningProject();
  const { addRepo, addSshKey, env, homeDir, layout } = project;
  const choose = createChooser(project);
  addRepo("a", {}, "git@Git.Example:a.git");
  // Another notation, protocol and letter case, but the same host as for `a`. Both must end up
  // under `git.example`, with a single key to register.
  addRepo("b", { "user.email": "work@example.com" }, "HTTPS://GIT.example/b.git");
  addRepo("c", { "gpg.format": "x509" });
  const detected = createDesktopGitSigningDecisionFromPlan({
    plan: await detectDesktopGitSigningSetup({ env, homeDir, projectLayout: layout }),
  });
  expect(detected.status).toBe("not_detected");
  const decision = await choose("create", detected);
  expect(decision).toMatchObject({ status: "selected", copyConfirmed: false, plan: { selectedMode: "create" } });
  // No repository signs its commits here, so all are candidates. `a` and `b` become ready while
  // their own setting stays off, and `c` is left alone because its format is unsupported.
  expect(decision.plan?.repos.map(({ commitGpgSign, status }) => [commitGpgSign, status])).toEqual([
    [false, "ready"],
    [false, "ready"],
    [false, "unsigned"],
  ]);
  const [key, ...others] = decision.publicKeys;
  expect(others).toEqual([]);
  expect(key).toMatchObject({ format: "openpgp", host: "git.example", registrationStatus: "pending" });

  // If some repositories sign commits here, only those will do so on the machine. Their own keys stay here.
  const ownKey = addSshKey("own");
  addRepo("d", { ...BY_SSH, "user.signingkey": ownKey }, "git@git.example:d.git");
  // The named key does not exist, so this repository has no profile and gets the account's key,
  // while `d` keeps its own.
  addRepo("e", { ...BY_SSH, "user.signingkey": "missing" }, "mira@git.example:e.git");
  // The previous decision knows three repositories and the project now has five, so its plan can't
  // be reused.
  const changed = await choose("create", decision);
  const readyRepos = changed.plan?.repos.filter(({ status }) => status === "ready");
  expect(readyRepos?.map(({ repoRelPath }) => repoRelPath)).toEqual(["d", "e"]);
  expect(readyRepos?.[0]?.signingKey).toBe(ownKey);
  expect(changed.publicKeys.map(({ host, registrationStatus }) => [host, registrationStatus])).toEqual([
    ["git.example", "pending"],
    [null, "not_required"],
  ]);
  const { fingerprint, publicKey } = changed.publicKeys[0]!;
  expect(publicKey).toContain("forgebay-git@");
  const registered = { host: "git.example", format: "ssh", publicKeyFingerprint: fingerprint } as const;
  // Records the very host, format and fingerprint of the key, after which the same choice reports
  // it as confirmed.
  await recordGitSigningHostVerification({ accountScope, homeDir, ...registered });
  expect((await choose("create", changed)).publicKeys[0]?.registrationStatus).toBe("confirmed");
});

test("asks for a missing email address, and finds it once it is set", async () => {
  const project = createSigningProject();
  const choose = createChooser(project);
  // This complete repository gives the stored plan a profile. So it is the incomplete `new` alone
  // that makes the plan unusable and forces another detection.
  project.addRepo("own", { ...BY_SSH, "user.signingkey": project.addSshKey("own") });
  project.addRepo("new", { ...BY_SSH, "user.email": "" });
  const { env, homeDir, layout } = project;
  const plan = await detectDesktopGitSigningSetup({ env, homeDir, projectLayout: layout });
  const detected = createDesktopGitSigningDecisionFromPlan({ plan });
  expect(detected.status).toBe("needs_decision");
  await expect(choose("create", detected)).rejects.toThrow("Git signing requires user.email in NEW.");
  project.git("new", "config", "user.email", "mira@example.com");
  // `detected` still holds the plan without the address. The choice succeeds only because the
  // settings are read again.
  expect((await choose("create", detected)).plan?.status).toBe("ready");
});

test("copies the user's own keys only if the user confirms it and all of them can be copied", async () => {
  const project = createSigningProject();
  const choose = createChooser(project);
  await expect(choose("move")).rejects.toThrow("Desktop Git signing setup mode is invalid.");
  expect(await choose("skip")).toMatchObject({ status: "skipped", plan: null, publicKeys: [] });
  // Confirmation is not enough: the project has no repositories yet, so there is no profile to
  // copy.
  await expect(choose("copy", null, true)).rejects.toThrow("No complete local Git signing profile was found.");
  // This key has a passphrase and can still be copied, unlike the SSH key with a passphrase
  // further down.
  const fingerprint = project.addOpenPgpKey("Mira <mira@example.com>", "secret");
  project.addRepo("a", SIGNED, "git@git.example:a.git");
  await expect(choose("copy")).rejects.toThrow("Copying Git signing material requires explicit confirmation.");
  expect(await choose("copy", null, true)).toMatchObject({
    copyConfirmed: true,
    publicKeys: [{ fingerprint, host: "git.example", registrationStatus: "not_required" }],
  });
  project.addRepo("b", { ...BY_SSH, "user.signingkey": project.addSshKey("locked", "secret") });
  // `a` could still be copied, but one key that can't be is enough to refuse the whole choice.
  await expect(choose("copy", null, true)).rejects.toThrow("This SSH signing key needs a passphrase");
});

test("without GnuPG the user learns what to install", async () => {
  const project = createSigningProject();
  project.addRepo("a");
  const git = project.run("which", "git").trim();
  project.run("mkdir", `${project.homeDir}/bin`);
  project.run("ln", "-s", git, `${project.homeDir}/bin/git`);
  // The only folder on PATH holds just a link to git. Detection still works, and the first command
  // that can't be found is `gpg`.
  const env = { ...project.env, PATH: `${project.homeDir}/bin` };
  // The repository sets no format, which counts as OpenPGP, so the tools are needed although it
  // doesn't sign commits.
  await expect(createChooser({ ...project, env })("create")).rejects.toThrow(
    "OpenPGP Git signing requires GnuPG, but gpg was not found.",
  );
});
