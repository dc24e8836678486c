import {
  describeAvailableCopy,
  describeUnavailableCopy,
  type GitSigningCopyAvailability,
} from "./copy-availability.ts";

const OPENSSH_MAGIC = Buffer.from("openssh-key-v1\0");

/** Whether a machine could sign with this private key: nobody is there to enter a passphrase. */
export function getSshSigningCopyAvailability({
  privateText,
  sourcePaths,
}: {
  privateText: string;
  sourcePaths: string[];
}): GitSigningCopyAvailability {
  const passphraseProtected = getPrivateKeyProtection(privateText);
  const facts = { material: "ssh_key", sourcePaths, passphraseProtected } as const;
  if (passphraseProtected === null) return describeUnavailableCopy("invalid_ssh_signing_key", facts);
  return passphraseProtected
    ? describeUnavailableCopy("passphrase_protected_ssh_key", facts)
    : describeAvailableCopy(facts);
}

/** Whether the private key has a passphrase. Null if the text isn't a private key. */
export function getPrivateKeyProtection(privateText: string): boolean | null {
  const body = /-----BEGIN OPENSSH PRIVATE KEY-----([A-Za-z0-9+/=\s]+)-----END OPENSSH PRIVATE KEY-----/.exec(
    privateText,
  )?.[1];
  if (body) {
    const cipher = readCipherName(Buffer.from(body, "base64"));
    return cipher === null ? null : cipher !== "none";
  }
  if (/^-----BEGIN ENCRYPTED PRIVATE KEY-----/m.test(privateText)) return true;
  if (!/^-----BEGIN (?:RSA |DSA |EC )?PRIVATE KEY-----/m.test(privateText)) return null;
  return /^Proc-Type:[ \t]*4,ENCRYPTED[ \t]*$/m.test(privateText);
}

function readCipherName(key: Buffer): string | null {
  const start = OPENSSH_MAGIC.length + 4;
  if (key.length < start || !key.subarray(0, OPENSSH_MAGIC.length).equals(OPENSSH_MAGIC)) return null;
  const end = start + key.readUInt32BE(OPENSSH_MAGIC.length);
  return end > key.length ? null : key.toString("utf8", start, end) || null;
}
