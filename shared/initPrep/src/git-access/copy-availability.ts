/** Whether a person's own key can go to a machine, and would sign there. */
export interface GitSigningCopyAvailability {
  available: boolean;
  material: "gnupghome" | "ssh_key" | null;
  /**
   * The key's files, the private key first, or the GnuPG folder. Pages show them, so that the person sees which key a
   * repository's settings have chosen.
   */
  sourcePaths: string[];
  /** Null if unknown. */
  passphraseProtected: boolean | null;
  reason: string | null;
  /** The reason in words. */
  detail: string | null;
}

/** Why a key can't be copied, by the code of the reason. */
const DETAILS = {
  missing_gnupg_home: "GPG is configured, but its local GNUPGHOME could not be resolved.",
  hardware_backed_openpgp_key: "The OpenPGP signing key is hardware-backed and cannot be copied.",
  smartcard_openpgp_key: "The OpenPGP signing key is a smartcard stub and cannot sign after copying.",
  passphrase_protected_ssh_key:
    "This SSH signing key needs a passphrase, which coding agents cannot enter. Create a Orvane signing key or skip signing setup.",
  invalid_ssh_signing_key:
    "The SSH signing private key format could not be read. Create a Orvane signing key or skip signing setup.",
  ssh_fido_key: "The SSH signing key is FIDO-backed and cannot be copied.",
  ssh_agent_only: "The SSH signing key private file is not present on disk.",
  missing_openpgp_secret_key: "No complete local Git signing profile was found to copy.",
  missing_ssh_private_key: "No complete local Git signing profile was found to copy.",
};

type KeyFacts = Pick<GitSigningCopyAvailability, "material" | "sourcePaths"> &
  Partial<Pick<GitSigningCopyAvailability, "detail" | "passphraseProtected">>;

export function describeAvailableCopy(facts: KeyFacts): GitSigningCopyAvailability {
  return { available: true, passphraseProtected: null, ...facts, reason: null, detail: null };
}

export function describeUnavailableCopy(reason: keyof typeof DETAILS, facts: KeyFacts): GitSigningCopyAvailability {
  return { available: false, passphraseProtected: null, detail: DETAILS[reason], ...facts, reason };
}
