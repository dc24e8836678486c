import { readFile, stat } from "node:fs/promises";
import { resolve } from "node:path";
import { parseSshPublicKey, type SshPublicKey } from "@orvane/forgebay-core/git-access/ssh-public-key";
import { describeUnavailableCopy, type GitSigningCopyAvailability } from "./copy-availability.ts";
import { getSshSigningCopyAvailability } from "./ssh-private-key.ts";

const PUBLIC_KEY_LINE = /^(?:sk-)?ssh-[\w@.-]+ [A-Za-z0-9+/=]+(?:\s|$)/;
const MAX_KEY_FILE_BYTES = 1024 * 1024;

export interface SshSigningKey extends SshPublicKey {
  publicKey: string;
  publicKeyPath: string | null;
  privateKeyPath: string | null;
  copyAvailability: GitSigningCopyAvailability;
}

export type SshSigningKeyProblem = "invalid_ssh_signing_key" | "missing_ssh_signing_key_file";

/** Finds the key with which git would sign. `signingKey` is a public key, or the path of a public or private key. */
export async function inspectSshSigningKey({
  signingKey,
  homeDir,
  repoRoot,
}: {
  signingKey: string;
  homeDir: string;
  repoRoot: string;
}): Promise<SshSigningKey | SshSigningKeyProblem> {
  if (PUBLIC_KEY_LINE.test(signingKey.trim())) {
    return describeKey({
      publicKey: signingKey,
      detail: "The SSH signing key is a public-key reference with no on-disk private key.",
    });
  }
  const path = resolve(
    repoRoot,
    signingKey.replace(/^~(?=$|\/)/, () => homeDir),
  );
  const text = await readKeyFile(path);
  if (!text) return "missing_ssh_signing_key_file";
  if (!PUBLIC_KEY_LINE.test(text)) {
    const publicKeyPath = `${path}.pub`;
    const publicKey = await readKeyFile(publicKeyPath);
    return describeKey({ publicKey, publicKeyPath, privateKeyPath: path, privateText: text });
  }
  const privateKeyPath = path.endsWith(".pub") ? path.slice(0, -".pub".length) : `${path}.private`;
  const privateText = await readKeyFile(privateKeyPath);
  return describeKey({
    publicKey: text,
    publicKeyPath: path,
    ...(privateText !== null && { privateKeyPath, privateText }),
  });
}

/** Returns a key file's trimmed text. Null if it is missing, too large, or no regular file: a pipe might never end. */
export async function readKeyFile(path: string): Promise<string | null> {
  try {
    const info = await stat(path);
    return info.isFile() && info.size <= MAX_KEY_FILE_BYTES ? (await readFile(path, "utf8")).trim() : null;
  } catch (error) {
    if (["ENOENT", "ENOTDIR"].includes((error as NodeJS.ErrnoException).code ?? "")) return null;
    throw error;
  }
}

function describeKey({
  publicKey,
  publicKeyPath = null,
  privateKeyPath = null,
  privateText = null,
  detail,
}: {
  publicKey: string | null;
  publicKeyPath?: string | null;
  privateKeyPath?: string | null;
  privateText?: string | null;
  /** Why there is no private key. */
  detail?: string;
}): SshSigningKey | SshSigningKeyProblem {
  const key = parseSshPublicKey(publicKey ?? "");
  if (!publicKey || !key) return "invalid_ssh_signing_key";
  const sourcePaths = [privateKeyPath, publicKeyPath].filter((path) => path !== null);
  const facts = { material: "ssh_key", sourcePaths } as const;
  const copyAvailability = key.keyType.startsWith("sk-")
    ? describeUnavailableCopy("ssh_fido_key", facts)
    : privateText === null
      ? describeUnavailableCopy("ssh_agent_only", { ...facts, ...(detail && { detail }) })
      : getSshSigningCopyAvailability({ privateText, sourcePaths });
  return { ...key, publicKey: publicKey.trim(), publicKeyPath, privateKeyPath, copyAvailability };
}
