import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import {
  type GitSigningFormat,
  hasGitSigningHostVerification,
} from "@orvane/forgebay-core/git-access/git-signing-hosts";
import { ensureGitSigningOpenPgpKey } from "@orvane/forgebay-core/git-access/git-signing-openpgp-key";
import type { GitSigningMode, GitSigningProfile, GitSigningSetupPlan } from "./git-signing-plan.ts";
import type { SigningContext } from "./signing-context.ts";

/** A key that a Git host must know before it shows a machine's commits as verified. */
export interface GitSigningPublicKey {
  format: GitSigningFormat;
  host: string | null;
  fingerprint: string;
  publicKey: string;
  registrationStatus: "confirmed" | "not_required" | "pending";
}

type SigningKey = Pick<GitSigningPublicKey, "fingerprint" | "publicKey">;

export async function buildSigningPublicKeys({
  mode,
  plan,
  ...context
}: SigningContext & { mode: GitSigningMode; plan: GitSigningSetupPlan | null }): Promise<GitSigningPublicKey[]> {
  if (mode === "skip" || !plan) return [];
  const signingKeys: SigningKey[] = [];
  for (const profile of plan.profiles) signingKeys.push(await buildProfilePublicKey(profile, mode, context));
  const keys = new Map<string, GitSigningPublicKey>();
  for (const [index, profile] of plan.profiles.entries()) {
    const { format } = profile;
    const { fingerprint } = signingKeys[index]!;
    // Each profile adds an identity to the account's key. A host accepts the key only once, so take its last version.
    const { publicKey } = signingKeys.findLast((key) => key.fingerprint === fingerprint)!;
    const hosts = listHosts(profile, plan, context.projectLayout);
    for (const host of hosts.length > 0 ? hosts : [null]) {
      const isRegistered =
        host !== null &&
        mode === "create" &&
        (await hasGitSigningHostVerification({ ...context, host, format, publicKeyFingerprint: fingerprint }));
      const registrationStatus =
        host === null || mode === "copy" ? "not_required" : isRegistered ? "confirmed" : "pending";
      const id = JSON.stringify([fingerprint, format, host, publicKey]);
      if (!keys.has(id)) keys.set(id, { format, host, fingerprint, publicKey, registrationStatus });
    }
  }
  return [...keys.values()];
}

/** The key with which the machine will sign for this profile. */
async function buildProfilePublicKey(
  profile: GitSigningProfile,
  mode: GitSigningMode,
  context: SigningContext,
): Promise<SigningKey> {
  if (mode === "copy") return { fingerprint: profile.publicKeyFingerprint, publicKey: profile.publicKeyBlock ?? "" };
  if (profile.format === "ssh") {
    const { publicKey, publicKeyFingerprint } = await ensureGitRemoteSshKey(context);
    return { fingerprint: publicKeyFingerprint, publicKey };
  }
  const { userName, userEmail } = profile;
  const { fingerprint, publicKeyBlock } = await ensureGitSigningOpenPgpKey({ ...context, userName, userEmail });
  return { fingerprint, publicKey: publicKeyBlock };
}

/** The Git hosts of the repositories that sign with this profile. */
function listHosts(
  { id }: GitSigningProfile,
  plan: GitSigningSetupPlan,
  { repos }: SigningContext["projectLayout"],
): string[] {
  const hosts = plan.repos
    .filter(({ profileId, status }) => status === "ready" && profileId === id)
    .flatMap(({ repoRelPath }) => readHost(repos.find(({ relPath }) => relPath === repoRelPath)?.origin) ?? []);
  return [...new Set(hosts)];
}

function readHost(origin: string | null | undefined): string | null {
  const address = origin?.trim() ?? "";
  const host = /^git@([^:/]+):./.exec(address)?.[1] ?? URL.parse(address)?.hostname;
  return host?.toLowerCase() || null;
}
