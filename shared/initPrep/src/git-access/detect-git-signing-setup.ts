/*
 * Works out from git's effective settings whether each repository signs its commits, with which
 * key, and whether that key could be copied. The settings are read first, and then the format
 * decides between a search in the OpenPGP keyring and an inspection of the SSH key. A key that
 * can't be found or used comes back as a reason string, which makes the repository incomplete. A
 * git command that fails is thrown instead and ends the detection. The plans of the repositories
 * are finally combined into one setup plan.
 */
import { homedir } from "node:os";
import type { ListedOpenPgpKey } from "@orvane/forgebay-core/git-access/listed-openpgp-keys";
import { withInspectionGit } from "../git/inspection-git.ts";
import { parseGitSettings } from "../project/local-git-config.ts";
import { mapInParallel } from "../project/map-in-parallel.ts";
import type { DesktopProjectLayout, DesktopProjectLayoutRepo } from "../project/project-layout.ts";
import {
  describeAvailableCopy,
  describeUnavailableCopy,
  type GitSigningCopyAvailability,
} from "./copy-availability.ts";
import {
  buildGitSigningSetupPlan,
  buildIdentityWarnings,
  createGitSigningProfile,
  type GitSigningProfile,
  type GitSigningSetupPlan,
  normalizeGitSigningFormat,
  type ProfiledRepoPlan,
} from "./git-signing-plan.ts";
import { createOpenPgpKeyring, type OpenPgpKeyDetails, type OpenPgpKeyring } from "./openpgp-keyring.ts";
import { runLocalCommand } from "./run-local-command.ts";
import { inspectSshSigningKey } from "./ssh-signing-key.ts";

/**
 * Git matches this against names whose section and variable are in lower case, hence `signingkey`.
 * One call fetches all four settings.
 */
const SIGNING_SETTINGS = "^(gpg\\.format|user\\.(name|email|signingkey))$";

interface UserPlace {
  /** The variables of the user's shell, which override the client's own. */
  env?: NodeJS.ProcessEnv;
  homeDir?: string;
}

/** Finds out how the user signs commits in each repository, and whether those keys could go to a machine. */
export async function detectDesktopGitSigningSetup({
  env,
  homeDir,
  projectLayout,
}: UserPlace & { projectLayout: Pick<DesktopProjectLayout, "projectRoot" | "repos"> }): Promise<GitSigningSetupPlan> {
  // The repositories share this keyring, whereas a call for a single repository creates its own.
  const keyring = createOpenPgpKeyring({ cwd: projectLayout.projectRoot, env });
  const detect = (repo: DesktopProjectLayoutRepo) => detectGitSigningRepoPlan({ env, homeDir, keyring, repo });
  return buildGitSigningSetupPlan(await mapInParallel(projectLayout.repos, detect));
}

export async function detectGitSigningRepoPlan({
  env,
  homeDir = homedir(),
  repo,
  keyring = createOpenPgpKeyring({ cwd: repo.repoRoot, env }),
}: UserPlace & { repo: DesktopProjectLayoutRepo; keyring?: OpenPgpKeyring }): Promise<ProfiledRepoPlan> {
  const read = (key: string, ...options: string[]) => readEffectiveGitConfig(repo.repoRoot, env, key, options);
  // `--type=bool` makes git print `true` for `yes`, `on` or `1` as well. The output ends with a
  // line break, so it is trimmed, and an unset value counts as false.
  const commitGpgSign = (await read("commit.gpgsign", "--type=bool", "--get"))?.trim() === "true";
  // `-z` ends each entry with a null character, so a value may itself contain line breaks.
  const readSetting = parseGitSettings(await read(SIGNING_SETTINGS, "-z", "--get-regexp"));
  const userName = readSetting("user.name");
  const userEmail = readSetting("user.email");
  const signingKey = readSetting("user.signingkey");
  const rawFormat = readSetting("gpg.format");
  const { format, unsupportedFormat } = normalizeGitSigningFormat(rawFormat);
  // Describes an unsigned repository. The other outcomes copy it and override only what differs,
  // so a field added here reaches them all.
  const plan: ProfiledRepoPlan = {
    repoRelPath: repo.relPath,
    repoDisplayName: repo.displayName,
    localPath: repo.repoRoot,
    commitGpgSign,
    format: null,
    rawFormat,
    unsupportedFormat: null,
    userName,
    userEmail,
    signingKey,
    status: "unsigned",
    profileId: null,
    reason: null,
    incompleteReason: null,
    outOfScopeReason: null,
    identityWarnings: buildIdentityWarnings(userEmail),
  };
  // Comes before the format check: an unsigned repository with an unsupported format is
  // `unsigned`, not `out_of_scope`.
  if (!commitGpgSign) return plan;
  if (!format) {
    const reason = "unsupported_git_signing_format";
    return { ...plan, unsupportedFormat, status: "out_of_scope", reason, outOfScopeReason: reason };
  }

  const profile = await findProfile();
  // The profile's `signingKey` replaces the setting, since an OpenPGP key may have been found by
  // email address with no key configured.
  return typeof profile === "string"
    ? { ...plan, format, status: "incomplete", reason: profile, incompleteReason: profile }
    : { ...plan, format, status: "ready", signingKey: profile.signingKey, profileId: profile.id, profile };

  /** Returns the reason if there is no profile. */
  async function findProfile(): Promise<GitSigningProfile | string> {
    // The order decides which reason is shown. A repository with neither a name nor a key reports
    // the name first.
    if (!userName) return "missing_user_name";
    if (!userEmail) return "missing_user_email";
    const identity = { userName, userEmail };
    if (format === "openpgp") return findOpenPgpProfile(keyring, { ...identity, signingKey });
    // An SSH key must be named in the settings. Only OpenPGP keys can be looked up by the email
    // address.
    if (!signingKey) return "missing_signing_key";
    const key = await inspectSshSigningKey({ signingKey, homeDir, repoRoot: repo.repoRoot });
    if (typeof key === "string") return key;
    return createGitSigningProfile({
      format: "ssh",
      ...identity,
      signingKey,
      publicKeyFingerprint: key.fingerprint,
      publicKeyBlock: key.publicKey,
      publicKeyPaths: key.publicKeyPath ? [key.publicKeyPath] : [],
      privateKeyPath: key.privateKeyPath,
      gnupgHome: null,
      keyType: key.keyType,
      copyAvailability: key.copyAvailability,
    });
  }
}

/** The value that git itself would use, from whichever settings file. Null if there is none. */
async function readEffectiveGitConfig(
  repoRoot: string,
  env: NodeJS.ProcessEnv | undefined,
  key: string,
  options: readonly string[],
): Promise<string | null> {
  // `env` is spread last, so the variables of the user's shell win over those for the inspection.
  const { exitCode, stdout } = await withInspectionGit(repoRoot, ["config", ...options, key], (args, inspectionEnv) =>
    runLocalCommand(repoRoot, "git", args, { ...inspectionEnv, ...env }),
  );
  // Code 1 means that the setting does not exist, which is normal and gives null. Higher codes are
  // real failures, such as 128 for an invalid boolean.
  if (exitCode > 1) throw new Error(`git config ${key} failed with exit code ${exitCode}`);
  return exitCode === 0 ? stdout : null;
}

async function findOpenPgpProfile(
  keyring: OpenPgpKeyring,
  { userName, userEmail, signingKey }: { userName: string; userEmail: string; signingKey: string | null },
): Promise<GitSigningProfile | string> {
  const { gnupgHome, keys, unavailableReason } = await keyring.inspect();
  if (unavailableReason) return "openpgp_inspection_unavailable";
  const email = userEmail.toLowerCase();
  // A configured key takes precedence over the email address. Without one, a key fits if one of
  // its user IDs contains the address, whatever the case.
  const [key, ...others] = keys.filter((candidate) =>
    signingKey
      ? openPgpKeyMatchesSelector(candidate, signingKey)
      : candidate.userIds.some((userId) => userId.toLowerCase().includes(email)),
  );
  // With no match, the reason depends on whether a GnuPG home is known at all.
  if (!key) return gnupgHome ? "missing_openpgp_secret_key" : "missing_gnupg_home";
  if (others.length > 0) return "ambiguous_openpgp_secret_key";
  // Examines the key only once exactly one is left, since the details are needed for that key
  // alone.
  const details = await keyring.examine(key);
  return createGitSigningProfile({
    format: "openpgp",
    userName,
    userEmail,
    signingKey: signingKey ?? key.fingerprint,
    publicKeyFingerprint: key.fingerprint,
    publicKeyBlock: details.publicKeyBlock,
    publicKeyPaths: [],
    privateKeyPath: null,
    gnupgHome,
    keyType: null,
    copyAvailability: describeGnupgHomeCopy(gnupgHome, key, details),
  });
}

/** Git passes the setting to gpg, which accepts an id, the end of one, or a part of a name. */
function openPgpKeyMatchesSelector(key: ListedOpenPgpKey, signingKey: string): boolean {
  // For example, `0xabcd1234!` becomes `ABCD1234`. The `!` is gpg's mark for an exact key and no
  // part of the id.
  const selector = signingKey.trim().replace(/^0x/i, "").replace(/!$/, "").toUpperCase();
  // Each string ends with and contains the empty one, so without this line a setting such as `0x`
  // would match every key.
  if (!selector) return false;
  // Ignores spaces, with which gpg itself shows fingerprints.
  const idEnd = selector.replaceAll(" ", "");
  return (
    key.fingerprints.some((fingerprint) => fingerprint.endsWith(idEnd)) ||
    key.userIds.some((userId) => userId.toUpperCase().includes(selector))
  );
}

function describeGnupgHomeCopy(
  gnupgHome: string | null,
  { secretMaterial }: ListedOpenPgpKey,
  { passphraseProtected }: OpenPgpKeyDetails,
): GitSigningCopyAvailability {
  const facts = { material: "gnupghome", sourcePaths: gnupgHome ? [gnupgHome] : [], passphraseProtected } as const;
  // Checked first, because without a folder there is nothing to copy, wherever the secret key is
  // kept.
  if (!gnupgHome) return describeUnavailableCopy("missing_gnupg_home", facts);
  if (secretMaterial === "hardware_backed") return describeUnavailableCopy("hardware_backed_openpgp_key", facts);
  if (secretMaterial === "smartcard_stub") return describeUnavailableCopy("smartcard_openpgp_key", facts);
  // A passphrase does not rule out the copy here. It is only reported along with the other facts.
  return describeAvailableCopy(facts);
}
