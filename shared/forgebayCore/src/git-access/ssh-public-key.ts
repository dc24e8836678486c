import { createHash } from "node:crypto";

export interface SshPublicKey {
  /** Such as "ssh-ed25519". */
  keyType: string;
  /** As `ssh-keygen -l` prints it. */
  fingerprint: string;
}

/** Reads a line of the form "type base64 comment". Returns null if it isn't an SSH key, and for ECDSA keys. */
export function parseSshPublicKey(line: string): SshPublicKey | null {
  const [keyType = "", data = ""] = line.trim().split(/\s+/, 2);
  const bytes = Buffer.from(data, "base64");
  if (!/^(?:sk-)?ssh-/.test(keyType) || bytes.length === 0) return null;
  const digest = createHash("sha256").update(bytes).digest("base64");
  return { keyType, fingerprint: `SHA256:${digest.replace(/=+$/, "")}` };
}
