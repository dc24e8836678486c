import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import {
  LIST_SECRET_KEYS,
  type ListedOpenPgpKey,
  parseListedOpenPgpKeys,
} from "@orvane/forgebay-core/git-access/listed-openpgp-keys";
import { isMissingCommandError, type LocalCommandResult, runLocalCommand } from "./run-local-command.ts";

/** The person's own OpenPGP keys. Keeps gpg's answers for as long as the keyring is used. */
export interface OpenPgpKeyring {
  inspect(): Promise<OpenPgpKeyInspection>;
  examine(key: ListedOpenPgpKey): Promise<OpenPgpKeyDetails>;
}

export interface OpenPgpKeyInspection {
  gnupgHome: string | null;
  unavailableReason: "gpg_failed" | "gpg_unavailable" | null;
  keys: ListedOpenPgpKey[];
}

export interface OpenPgpKeyDetails {
  passphraseProtected: boolean | null;
  publicKeyBlock: string | null;
}

export function createOpenPgpKeyring({ cwd, env }: { cwd: string; env?: NodeJS.ProcessEnv }): OpenPgpKeyring {
  const run: RunTool = async (command, ...args) => {
    try {
      return await runLocalCommand(cwd, command, args, env);
    } catch (error) {
      if (isMissingCommandError(error)) return null;
      throw error;
    }
  };
  let inspection: Promise<OpenPgpKeyInspection> | undefined;
  const details = new Map<string, Promise<OpenPgpKeyDetails>>();
  return {
    inspect() {
      inspection ??= inspectOpenPgpKeys(run);
      return inspection;
    },
    examine(key) {
      const known = details.get(key.fingerprint) ?? examineKey(run, key);
      details.set(key.fingerprint, known);
      return known;
    },
  };
}

/** Runs a program. Resolves to null if it isn't installed. */
type RunTool = (command: string, ...args: string[]) => Promise<LocalCommandResult | null>;

async function inspectOpenPgpKeys(run: RunTool): Promise<OpenPgpKeyInspection> {
  const home = await run("gpgconf", "--list-dirs", "homedir");
  if (home?.exitCode !== 0) return describeFailure(home, null);
  const gnupgHome = home.stdout.trim() || null;
  const listing = await run("gpg", ...LIST_SECRET_KEYS);
  // With exit code 2, gpg still lists the keys that it can read.
  if (listing?.exitCode !== 0 && listing?.exitCode !== 2) return describeFailure(listing, gnupgHome);
  return { gnupgHome, unavailableReason: null, keys: parseListedOpenPgpKeys(listing.stdout) };
}

function describeFailure(result: LocalCommandResult | null, gnupgHome: string | null): OpenPgpKeyInspection {
  return { gnupgHome, unavailableReason: result ? "gpg_failed" : "gpg_unavailable", keys: [] };
}

async function examineKey(run: RunTool, key: ListedOpenPgpKey): Promise<OpenPgpKeyDetails> {
  const [passphraseProtected, exported] = await Promise.all([
    key.secretMaterial === "on_disk" ? detectOpenPgpPassphraseProtected(run, key) : null,
    run("gpg", "--batch", "--armor", "--export", key.fingerprint),
  ]);
  return { passphraseProtected, publicKeyBlock: (exported?.exitCode === 0 && exported.stdout.trim()) || null };
}

/** Tries to sign without a passphrase. */
async function detectOpenPgpPassphraseProtected(run: RunTool, key: ListedOpenPgpKey): Promise<boolean | null> {
  const folder = await mkdtemp(join(tmpdir(), "desktop-gpg-passphrase-"));
  try {
    const text = join(folder, "probe.txt");
    await writeFile(text, "Orvane passphrase probe\n");
    const withoutPassphrase = ["--batch", "--yes", "--pinentry-mode", "loopback", "--passphrase", ""];
    const output = ["--detach-sign", "--output", join(folder, "probe.sig"), text];
    const signed = await run("gpg", ...withoutPassphrase, "--local-user", key.fingerprint, ...output);
    if (!signed) return null;
    // Signing also succeeds if gpg-agent remembers the passphrase, which no machine would know.
    return signed.exitCode !== 0 || (await isProtectedForAgent(run, key));
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function isProtectedForAgent(run: RunTool, { keygrips }: ListedOpenPgpKey): Promise<boolean> {
  const answer = await run("gpg-connect-agent", "keyinfo --list", "/bye");
  // S KEYINFO <keygrip> <type> <serial number> <id> <cached> <protection> …
  return !!answer?.stdout.split("\n").some((line) => {
    const fields = line.split(" ");
    return keygrips.includes(fields[2] ?? "") && fields[7] === "P";
  });
}
