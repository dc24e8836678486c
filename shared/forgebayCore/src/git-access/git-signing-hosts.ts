/*
 * Stores which signing key is registered on each Git host, with one record for each format.
 * Recording loads the JSON file, renews a single record and writes the whole file back, all in one
 * turn for its path; the check only loads it. A key counts as registered only if its fingerprint
 * equals the stored one, so a new key has to be registered again.
 */
import { join } from "node:path";
import { ensurePrivateFolder, writeJsonAtomic } from "../private-file.ts";
import { isRecord } from "../read-value.ts";
import type { GitKeyPlace } from "./git-remote-ssh-key.ts";
import { resolveGitSigningDir } from "./git-signing-openpgp-key.ts";
import { type GitHostRecord, isHostRecord, normalizeHost, readHostEntries, renewHostRecord } from "./host-records.ts";
import { takeTurnAt } from "./take-turn-at.ts";

const DESCRIPTION = "Git signing";
/**
 * Loading looks only for these names: an entry of another format is missing from the state and,
 * after the next record, from the file.
 */
const GIT_SIGNING_FORMATS = ["openpgp", "ssh"] as const;
export type GitSigningFormat = (typeof GIT_SIGNING_FORMATS)[number];

/** The Git hosts on which a person has registered the account's signing keys. */
export interface GitSigningHostsState {
  version: 1;
  hosts: Record<string, Partial<Record<GitSigningFormat, GitHostRecord>>>;
}

export interface GitSigningHostKey extends GitKeyPlace {
  host: string;
  format: GitSigningFormat;
  publicKeyFingerprint: string;
}

export async function loadGitSigningHostsState(place: GitKeyPlace = {}): Promise<GitSigningHostsState> {
  const path = resolveHostsPath(place);
  const hosts = (await readHostEntries(path, DESCRIPTION)).map(([host, entry]) => {
    const fail = (kind: string) => new Error(`Invalid ${kind} ${host} in ${path}. Remove the file to rebuild it.`);
    if (!isRecord(entry)) throw fail("Git signing host record for");
    const records = GIT_SIGNING_FORMATS.filter((format) => entry[format] !== undefined).map((format) => {
      if (!isHostRecord(entry[format])) throw fail(`Git signing ${format} host record for`);
      return [format, entry[format]];
    });
    return [normalizeHost(host, DESCRIPTION), Object.fromEntries(records)];
  });
  // If two names in the file normalise to the same host, the later entry replaces the earlier one
  // as a whole.
  return { version: 1, hosts: Object.fromEntries(hosts) };
}

export async function writeGitSigningHostsState(state: GitSigningHostsState, place: GitKeyPlace = {}): Promise<void> {
  await ensurePrivateFolder(resolveGitSigningDir(place));
  await writeJsonAtomic(resolveHostsPath(place), state);
}

/** Whether this very key has been registered. */
export async function hasGitSigningHostVerification({
  host,
  format,
  publicKeyFingerprint,
  ...place
}: GitSigningHostKey): Promise<boolean> {
  const { hosts } = await loadGitSigningHostsState(place);
  // An unknown host or format gives undefined, which equals no fingerprint.
  return hosts[normalizeHost(host, DESCRIPTION)]?.[format]?.publicKeyFingerprint === publicKeyFingerprint;
}

export async function recordGitSigningHostVerification({
  host,
  format,
  publicKeyFingerprint,
  ...place
}: GitSigningHostKey): Promise<GitHostRecord> {
  const name = normalizeHost(host, DESCRIPTION);
  return takeTurnAt(resolveHostsPath(place), async () => {
    const { hosts } = await loadGitSigningHostsState(place);
    const record = renewHostRecord(hosts[name]?.[format], publicKeyFingerprint);
    // Copies both levels, so that other hosts and this host's other format stay: recording
    // `openpgp` where `ssh` is stored leaves both. For a new host, spreading undefined adds
    // nothing.
    const changed = { ...hosts, [name]: { ...hosts[name], [format]: record } };
    await writeGitSigningHostsState({ version: 1, hosts: changed }, place);
    return record;
  });
}

function resolveHostsPath(place: GitKeyPlace): string {
  return join(resolveGitSigningDir(place), "git_signing_hosts.json");
}
