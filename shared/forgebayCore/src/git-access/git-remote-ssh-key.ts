/*
 * Finds or makes the key pair for Git hosts and returns its paths, public line and fingerprint.
 * `ensureGitRemoteSshKey` prepares the folder, then checks for the pair and makes it in a turn for
 * the key's path, and reads the public file only after that, whoever made it. One file without the
 * other is an error, as neither half is overwritten or completed.
 */
import { chmod, readFile } from "node:fs/promises";
import { hostname } from "node:os";
import { join } from "node:path";
import { type AccountPlace, resolveForgebayAccountSshDir } from "../account-paths.ts";
import { exists } from "../copy-if-missing.ts";
import { ensurePrivateFolder } from "../private-file.ts";
import { resolveForgebayDir } from "../state-directory.ts";
import { createSshKeyPair, whilePairRests } from "./create-ssh-key-pair.ts";
import { parseSshPublicKey } from "./ssh-public-key.ts";
import { takeTurnAt } from "./take-turn-at.ts";

const PRIVATE_KEY_NAME = "git_remote_ed25519";

/** Whose keys to use: the account's or, without an account, those of this computer's user. */
export interface GitKeyPlace {
  accountScope?: AccountPlace["accountScope"] | null;
  homeDir?: string;
}

export interface GitRemoteSshKeyPair {
  privateKeyPath: string;
  publicKeyPath: string;
  publicKey: string;
  publicKeyFingerprint: string;
}

/** The key pair with which an account's machines reach its Git hosts. The first use makes it. */
export async function ensureGitRemoteSshKey({ accountScope, homeDir }: GitKeyPlace = {}): Promise<GitRemoteSshKeyPair> {
  const privateKeyPath = join(await ensureForgebaySshDir(homeDir, accountScope), PRIVATE_KEY_NAME);
  const publicKeyPath = `${privateKeyPath}.pub`;
  // Gives 0, 1 or 2. A count of 1 can pass by itself, as the private key is put in place just
  // before the public one.
  const countHalves = async () => Number(await exists(privateKeyPath)) + Number(await exists(publicKeyPath));
  await takeTurnAt(privateKeyPath, async () => {
    let halfCount = await countHalves();
    // With only one of the files, waits: another program may be making the pair at this moment.
    if (halfCount === 1) halfCount = await whilePairRests(privateKeyPath, countHalves);
    if (halfCount === 1) {
      throw new Error(
        `Incomplete git remote SSH keypair at ${privateKeyPath}. Remove both key files to regenerate the Git-host key.`,
      );
    }
    if (halfCount === 2) return;
    // Another program may still be first after the count of 0. Then this draft is dropped, and the
    // other pair is read below.
    const { exitCode, stderr } = await createSshKeyPair({ comment: `forgebay-git@${hostname()}`, privateKeyPath });
    if (exitCode) throw new Error(`ssh-keygen failed while creating the Git-host SSH key. ${stderr.trim()}`.trim());
  });
  // Done on each call, so that permissions that were loosened later are set again: ssh refuses a
  // private key that others can read.
  await Promise.all([chmod(privateKeyPath, 0o600).catch(() => {}), chmod(publicKeyPath, 0o644).catch(() => {})]);
  const { publicKey } = extractGitRemoteSshKeyData(await readFile(publicKeyPath, "utf8"));
  const publicKeyFingerprint = computeGitRemoteSshPublicKeyFingerprint(publicKey);
  return { privateKeyPath, publicKeyPath, publicKey, publicKeyFingerprint };
}

export function ensureForgebaySshDir(homeDir?: string, accountScope?: GitKeyPlace["accountScope"]): Promise<string> {
  return ensurePrivateFolder(resolveGitRemoteSshDir({ accountScope, homeDir }));
}

export function resolveGitRemoteSshDir({ accountScope, homeDir }: GitKeyPlace): string {
  return accountScope
    ? resolveForgebayAccountSshDir({ accountScope, homeDir })
    : join(resolveForgebayDir(homeDir), "ssh");
}

export function computeGitRemoteSshPublicKeyFingerprint(publicKeyLine: string): string {
  const key = parseSshPublicKey(extractGitRemoteSshKeyData(publicKeyLine).publicKey);
  if (!key) throw new Error("Git remote SSH public key is malformed.");
  return key.fingerprint;
}

/** The trimmed line, and the key in it as base64. */
export function extractGitRemoteSshKeyData(publicKeyLine: string): { publicKey: string; keyData: string } {
  const publicKey = publicKeyLine.trim();
  if (!publicKey) throw new Error("Git remote SSH public key is empty.");
  // Takes the second field and ignores a comment: `ssh-ed25519 AAAA me@host` gives `AAAA`. Without
  // the `m` flag, `$` is the end of the whole text, so a second line after the key is refused.
  const keyData = /^ssh-ed25519\s+([A-Za-z0-9+/]+={0,3})(?:[ \t].*)?$/.exec(publicKey)?.[1];
  if (!keyData) throw new Error("Git remote SSH public key is malformed.");
  return { publicKey, keyData };
}
