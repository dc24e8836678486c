/*
 * Turns a detected signing plan into one in which the repositories to be signed have a usable key.
 * A repository that already has a profile keeps it, and the others get a key of the account, made
 * or found by the `ensure` functions. The changed repository plans are then combined into a new
 * setup plan. Keys may be created along the way, so checks that can fail come before the calls
 * that need them.
 */
import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import type { GitSigningFormat } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import { ensureGitSigningOpenPgpKey } from "@orvane/forgebay-core/git-access/git-signing-openpgp-key";
import { assertOpenPgpToolsAvailable } from "./assert-openpgp-tools-available.ts";
import { describeUnavailableCopy } from "./copy-availability.ts";
import {
  buildGitSigningSetupPlan,
  createGitSigningProfile,
  type GitSigningProfile,
  type GitSigningRepoPlan,
  type GitSigningSetupPlan,
  normalizeGitSigningFormat,
  type ProfiledRepoPlan,
} from "./git-signing-plan.ts";
import type { SigningContext } from "./signing-context.ts";

/**
 * Sets up the account's keys for repositories in which the user has no complete signing setup. Includes only
 * repositories where commits are signed here, or all if there are none.
 */
export async function buildCreateGitSigningPlan({
  plan,
  ...context
}: SigningContext & { plan: GitSigningSetupPlan }): Promise<GitSigningSetupPlan> {
  // With signing on in `d` and `e` but off in `a`, only `d` and `e` become targets. With signing
  // off in all three, all three do.
  const signsSome = plan.repos.some(({ commitGpgSign }) => commitGpgSign);
  const targets = plan.repos
    .filter(({ commitGpgSign }) => commitGpgSign || !signsSome)
    .map((repo) => ({ repo, format: normalizeGitSigningFormat(repo.rawFormat).format }));
  // Comes before the loop, so that missing tools stop the work before a key is set up for an
  // earlier repository.
  if (targets.some(({ format }) => format === "openpgp")) await assertOpenPgpToolsAvailable(context);

  const repoPlans: ProfiledRepoPlan[] = [];
  for (const repo of plan.repos) {
    const profile = plan.profiles.find(({ id }) => id === repo.profileId);
    // Compares by identity, which works because `targets` holds the same objects as `plan.repos`.
    // No format is found for a repository that is not a target or whose format is unsupported, and
    // its plan then stays as it was.
    const format = targets.find((target) => target.repo === repo)?.format;
    const keepsPlan = profile || !format;
    repoPlans.push(
      keepsPlan ? { ...repo, profile } : await createManagedGitSigningRepoPlan({ ...context, format, repo }),
    );
  }
  return buildGitSigningSetupPlan(repoPlans);
}

export async function createManagedGitSigningRepoPlan({
  format,
  repo,
  ...context
}: Omit<SigningContext, "projectLayout"> & {
  format: GitSigningFormat;
  repo: GitSigningRepoPlan;
}): Promise<ProfiledRepoPlan> {
  const { userName, userEmail } = repo;
  // Both values are needed for the profile, even with an SSH key. If both are missing, the error
  // names `user.name` first.
  if (!userName || !userEmail) {
    throw new Error(
      `Git signing requires ${userName ? "user.email" : "user.name"} in ${repo.repoDisplayName}. Set your Git name and email in that repository, then retry. Or skip Git signing setup.`,
    );
  }
  const identity = { userName, userEmail };
  const profile = createGitSigningProfile({ format, ...identity, ...(await describeManagedKey()) });
  // `commitGpgSign` is carried over unchanged, so a repository can be `ready` here although its
  // own setting is off.
  return {
    ...repo,
    format,
    signingKey: profile.signingKey,
    status: "ready",
    profileId: profile.id,
    reason: null,
    incompleteReason: null,
    outOfScopeReason: null,
    profile,
  };

  async function describeManagedKey(): Promise<
    Omit<GitSigningProfile, "format" | "id" | "identityWarnings" | "userEmail" | "userName">
  > {
    // The account's keys are marked as not copyable, with no source paths, because they are not
    // the user's own material for the `copy` mode.
    const nothingToCopy = { material: null, sourcePaths: [] };
    if (format === "openpgp") {
      const key = await ensureGitSigningOpenPgpKey({ ...context, ...identity });
      return {
        signingKey: key.fingerprint,
        publicKeyFingerprint: key.fingerprint,
        publicKeyBlock: key.publicKeyBlock,
        publicKeyPaths: [],
        privateKeyPath: null,
        gnupgHome: key.gpgHome,
        keyType: null,
        copyAvailability: describeUnavailableCopy("missing_openpgp_secret_key", nothingToCopy),
      };
    }
    const key = await ensureGitRemoteSshKey(context);
    return {
      signingKey: key.publicKeyPath,
      publicKeyFingerprint: key.publicKeyFingerprint,
      publicKeyBlock: key.publicKey,
      publicKeyPaths: [key.publicKeyPath],
      privateKeyPath: key.privateKeyPath,
      gnupgHome: null,
      keyType: "ed25519",
      copyAvailability: describeUnavailableCopy("missing_ssh_private_key", nothingToCopy),
    };
  }
}
