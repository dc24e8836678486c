/*
 * Keeps one OpenPGP signing key in a private gpg home, for an account or else directly under the
 * state directory, and returns its fingerprint, armored public key and user ids. The main function
 * works inside the home's turn: it builds a missing home in a draft folder, lists the keys, makes
 * one if none is usable, adds the given name and email as a user id, then lists again and exports.
 * Names and emails are normalized before they reach gpg's parameters or arguments. Gpg's services
 * are stopped before the turn ends, even after an error.
 */
import { mkdtemp, rename, rm, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { resolveForgebayAccountGitSigningDir } from "../account-paths.ts";
import { exists } from "../copy-if-missing.ts";
import { ensurePrivateFolder } from "../private-file.ts";
import { uniqueSuffix } from "../replace-file.ts";
import { resolveForgebayDir } from "../state-directory.ts";
import type { GitKeyPlace } from "./git-remote-ssh-key.ts";
import { LIST_SECRET_KEYS, type ListedOpenPgpKey, parseListedOpenPgpKeys } from "./listed-openpgp-keys.ts";
import {
  assertGpgSuccess,
  type GpgPlace,
  releaseGpgHome,
  runGpg,
  stopGpgServices,
  takeGpgHomeTurn,
} from "./run-gpg.ts";

export interface GitSigningIdentity {
  userName: string;
  userEmail: string;
}

export interface GitSigningOpenPgpKey {
  gpgHome: string;
  fingerprint: string;
  publicKeyBlock: string;
  userIds: string[];
}

/** The key with which an account's machines sign commits. The first use makes it, later ones add new identities. */
export async function ensureGitSigningOpenPgpKey({
  accountScope,
  homeDir,
  userName,
  userEmail,
  env,
}: GitKeyPlace & GitSigningIdentity & Pick<GpgPlace, "env">): Promise<GitSigningOpenPgpKey> {
  // Checks the name and email first, so that bad input fails before any folder is made.
  const identity = normalizeIdentity({ userName, userEmail });
  const signingDir = await ensurePrivateFolder(resolveGitSigningDir({ accountScope, homeDir }));
  const gpgHome = join(signingDir, "gpg");
  // The whole sequence shares one turn. If it were split between the listing and the generation,
  // two programs could each find no key and make one, and the check for exactly one key would then
  // fail.
  return takeGpgHomeTurn(gpgHome, async () => {
    const place = { gpgHome, env };
    try {
      if (!(await exists(gpgHome))) await createGpgHome({ ...place, ...identity });
      await ensurePrivateFolder(gpgHome);
      let keys = await listOpenPgpKeys(place);
      // The home can exist without a usable key, since the listing leaves out expired and revoked
      // ones. A new key then joins the old one in the same home.
      if (keys.length === 0) {
        await generateOpenPgpSigningKey({ ...place, ...identity });
        keys = await listOpenPgpKeys(place);
      }
      const [key] = keys;
      // With several usable keys, nothing here says which one should sign, so it stops instead of
      // picking one.
      if (!key || keys.length > 1) {
        throw new Error(`Expected exactly one Orvane OpenPGP signing key in ${gpgHome}, found ${keys.length}.`);
      }
      const { fingerprint, userIds } = key;
      await addUidIfMissing({ ...place, ...identity, fingerprint, userIds });
      // The first listing lacks a user id that was just added, so the ids come from a fresh one.
      // The fingerprint picks out the same key.
      const listedAgain = (await listOpenPgpKeys(place)).find((candidate) => candidate.fingerprint === fingerprint);
      const publicKeyBlock = await exportOpenPgpPublicKey({ ...place, fingerprint });
      return { gpgHome, fingerprint, publicKeyBlock, userIds: (listedAgain ?? key).userIds };
    } finally {
      await stopGpgServices(place);
    }
  });
}

/**
 * Makes a gpg home with its key, then moves it into place. Another Orvane program that doesn't know the home's lock may
 * make a home at the same time: the one that is in place first stays.
 */
async function createGpgHome({ gpgHome, ...options }: GpgPlace & GitSigningIdentity): Promise<void> {
  // A short name, since gpg's sockets may lie in the home, and their paths have a limit.
  const draft = await mkdtemp(join(dirname(gpgHome), "n"));
  try {
    await generateOpenPgpSigningKey({ gpgHome: draft, ...options });
    // The agent was started for the draft's path, so it must end, and its sockets and locks must
    // go, before the folder moves.
    await releaseGpgHome({ gpgHome: draft, env: options.env });
    await rename(draft, gpgHome);
  } catch (error) {
    // Renaming onto a home that already has files fails. If a home is there by now, the caller
    // goes on with it and its key; otherwise the error is real.
    if (!(await exists(gpgHome))) throw error;
  } finally {
    await rm(draft, { recursive: true, force: true });
  }
}

export function resolveGitSigningDir({ accountScope, homeDir }: GitKeyPlace): string {
  return accountScope
    ? resolveForgebayAccountGitSigningDir({ accountScope, homeDir })
    : join(resolveForgebayDir(homeDir), "gs", "m");
}

export async function listOpenPgpKeys(place: GpgPlace): Promise<ListedOpenPgpKey[]> {
  const result = await runGpg({ ...place, args: LIST_SECRET_KEYS });
  // Exit code 2 is no failure here: gpg also gives it if something unrelated is wrong in its home.
  if (result.code !== 2) assertGpgSuccess(result, "listing the Orvane OpenPGP signing key");
  return parseListedOpenPgpKeys(result.stdout);
}

export async function generateOpenPgpSigningKey({
  userName,
  userEmail,
  ...place
}: GpgPlace & GitSigningIdentity): Promise<void> {
  const identity = normalizeIdentity({ userName, userEmail });
  const parameters = [
    "Key-Type: eddsa",
    "Key-Curve: ed25519",
    "Key-Usage: sign",
    `Name-Real: ${identity.userName}`,
    `Name-Email: ${identity.userEmail}`,
    "Expire-Date: 0",
    // Machines sign while nobody is there to enter a passphrase.
    "%no-protection",
    "%commit",
  ];
  const path = join(place.gpgHome, `.generate-openpgp-${uniqueSuffix()}.conf`);
  try {
    await writeFile(path, `${parameters.join("\n")}\n`, { flag: "wx", mode: 0o600 });
    const result = await runGpg({ ...place, args: ["--batch", "--generate-key", path] });
    assertGpgSuccess(result, "creating the Orvane OpenPGP signing key");
  } finally {
    await rm(path, { force: true });
  }
}

export async function addUidIfMissing({
  fingerprint,
  userName,
  userEmail,
  userIds,
  ...place
}: GpgPlace & GitSigningIdentity & Pick<ListedOpenPgpKey, "fingerprint" | "userIds">): Promise<void> {
  const identity = normalizeIdentity({ userName, userEmail });
  const userId = `${identity.userName} <${identity.userEmail}>`;
  // Compares the whole text, so a changed name with the same email counts as a new identity.
  if (userIds.includes(userId)) return;
  const withoutPassphrase = ["--batch", "--yes", "--pinentry-mode", "loopback", "--passphrase", ""];
  const args = [...withoutPassphrase, "--quick-add-uid", fingerprint, userId];
  assertGpgSuccess(await runGpg({ ...place, args }), "adding an identity to the Orvane signing key");
}

export async function exportOpenPgpPublicKey({
  fingerprint,
  ...place
}: GpgPlace & Pick<ListedOpenPgpKey, "fingerprint">): Promise<string> {
  const result = await runGpg({ ...place, args: ["--batch", "--armor", "--export", fingerprint] });
  assertGpgSuccess(result, "exporting the Orvane OpenPGP signing key");
  const block = result.stdout.trim();
  if (!block) throw new Error("Generated OpenPGP signing public key export is empty.");
  return block;
}

function normalizeIdentity({ userName, userEmail }: GitSigningIdentity): GitSigningIdentity {
  return { userName: normalizePart(userName, "name"), userEmail: normalizePart(userEmail, "email") };
}

function normalizePart(value: string, part: "email" | "name"): string {
  // Trimming comes first: "Dev\n" becomes "Dev" and passes, "Dev\nOps" is refused, and blanks
  // alone count as missing.
  const text = value.trim();
  if (!text) throw new Error(`OpenPGP signing key user ${part} is required.`);
  // A line break would begin another line of gpg's parameters.
  if (/[\r\n]/.test(text)) throw new Error(`OpenPGP signing key user ${part} cannot contain newlines.`);
  return text;
}
