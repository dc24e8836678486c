import { join } from "node:path";
import { ensureGitRemoteSshKey } from "@orvane/forgebay-core/git-access/git-remote-ssh-key";
import type { GitSigningFormat } from "@orvane/forgebay-core/git-access/git-signing-hosts";
import { ensureGitSigningOpenPgpKey } from "@orvane/forgebay-core/git-access/git-signing-openpgp-key";
import { takeGpgHomeTurn } from "@orvane/forgebay-core/git-access/run-gpg";
import type { GitSigningCopyAvailability } from "./copy-availability.ts";
import { copyFileStrict, copyGpgHome, createSourceMissingError } from "./copy-signing-files.ts";
import type { GitSigningMode, GitSigningProfile } from "./git-signing-plan.ts";
import type { SigningContext } from "./signing-context.ts";
import { getSshSigningCopyAvailability } from "./ssh-private-key.ts";
import { readKeyFile } from "./ssh-signing-key.ts";

/** Where a machine keeps the account's Git-host key. */
const REMOTE_SSH_KEY_PATH = "~/.ssh/forgebay_git_remote_ed25519.pub";

export interface PreparedGitSigningProfile {
  inputProfileId: string;
  format: GitSigningFormat;
  material: "copied_openpgp" | "copied_ssh_key" | "generated_openpgp" | "ssh_create_reuse_git_remote_key";
  userName: string;
  userEmail: string;
  signingKey: string;
  publicKeyFingerprint: string;
  publicKeyBlock: string;
  /** The paths of the key's files in the archive. */
  archivePaths: string[];
  remoteSigningKeyPath: string | null;
  /** Whether the copied key needs a passphrase. Only set for OpenPGP. */
  copyPassphraseProtected?: boolean;
}

interface PrepareOptions extends Omit<SigningContext, "projectLayout"> {
  mode: Exclude<GitSigningMode, "skip">;
  packingRoot: string;
  profile: GitSigningProfile;
}

/** Copies a profile's key, or a generated one in the mode "create", into the folder that becomes the archive. */
export function prepareSigningProfile(options: PrepareOptions): Promise<PreparedGitSigningProfile> {
  return options.profile.format === "openpgp" ? prepareOpenPgpProfile(options) : prepareSshProfile(options);
}

async function prepareOpenPgpProfile({
  mode,
  packingRoot,
  profile,
  ...context
}: PrepareOptions): Promise<PreparedGitSigningProfile> {
  const { id, userName, userEmail, copyAvailability, gnupgHome } = profile;
  const archivePath = `openpgp/${id}/gnupg`;
  const target = join(packingRoot, archivePath);
  const prepared = { inputProfileId: id, format: "openpgp", userName, userEmail } as const;
  const place = { archivePaths: [archivePath], remoteSigningKeyPath: null };
  if (mode === "create") {
    const key = await ensureGitSigningOpenPgpKey({ ...context, userName, userEmail });
    // Waits for its turn: another project may be adding an identity to the key.
    await takeGpgHomeTurn(key.gpgHome, () => copyGpgHome(key.gpgHome, target));
    return {
      ...prepared,
      material: "generated_openpgp",
      signingKey: key.fingerprint,
      publicKeyFingerprint: key.fingerprint,
      publicKeyBlock: key.publicKeyBlock,
      ...place,
      copyPassphraseProtected: false,
    };
  }
  assertAvailable(copyAvailability);
  if (!gnupgHome) throw new Error(`OpenPGP profile ${id} is missing GNUPGHOME.`);
  await copyGpgHome(gnupgHome, target);
  return {
    ...prepared,
    material: "copied_openpgp",
    signingKey: profile.signingKey,
    publicKeyFingerprint: profile.publicKeyFingerprint,
    publicKeyBlock: profile.publicKeyBlock ?? "",
    ...place,
    copyPassphraseProtected: copyAvailability.passphraseProtected === true,
  };
}

async function prepareSshProfile({
  mode,
  packingRoot,
  profile,
  ...context
}: PrepareOptions): Promise<PreparedGitSigningProfile> {
  const { id, userName, userEmail } = profile;
  const archivePaths = [`ssh/${id}/signing_key`, `ssh/${id}/signing_key.pub`] as const;
  const copyPair = async (privateKeyPath: string, publicKeyPath: string) => {
    await copyFileStrict(privateKeyPath, join(packingRoot, archivePaths[0]), 0o600);
    await copyFileStrict(publicKeyPath, join(packingRoot, archivePaths[1]), 0o644);
  };
  const prepared = { inputProfileId: id, format: "ssh", userName, userEmail } as const;
  if (mode === "create") {
    const key = await ensureGitRemoteSshKey(context);
    await copyPair(key.privateKeyPath, key.publicKeyPath);
    return {
      ...prepared,
      material: "ssh_create_reuse_git_remote_key",
      signingKey: REMOTE_SSH_KEY_PATH,
      publicKeyFingerprint: key.publicKeyFingerprint,
      publicKeyBlock: key.publicKey,
      archivePaths: [...archivePaths],
      remoteSigningKeyPath: REMOTE_SSH_KEY_PATH,
    };
  }
  assertAvailable(profile.copyAvailability);
  const { privateKeyPath, publicKeyPaths } = profile;
  const [publicKeyPath, ...others] = publicKeyPaths;
  if (!privateKeyPath || !publicKeyPath || others.length > 0) {
    throw new Error(`SSH profile ${id} is missing key paths.`);
  }
  await copyPair(privateKeyPath, publicKeyPath);
  // The key may have got a passphrase since the user decided, so the copy itself is what counts.
  const privateText = await readKeyFile(join(packingRoot, archivePaths[0]));
  if (privateText === null) throw createSourceMissingError(privateKeyPath);
  assertAvailable(getSshSigningCopyAvailability({ privateText, sourcePaths: [privateKeyPath, publicKeyPath] }));
  return {
    ...prepared,
    material: "copied_ssh_key",
    signingKey: profile.signingKey,
    publicKeyFingerprint: profile.publicKeyFingerprint,
    publicKeyBlock: profile.publicKeyBlock ?? "",
    archivePaths: [...archivePaths],
    remoteSigningKeyPath: archivePaths[1],
  };
}

function assertAvailable({ available, detail }: GitSigningCopyAvailability): void {
  if (!available) throw new Error(detail ?? "This signing key cannot be copied.");
}
