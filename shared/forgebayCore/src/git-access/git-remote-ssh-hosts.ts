/*
 * Keeps a JSON file beside the SSH key that maps each Git host to a record with the key's
 * fingerprint. Recording a host loads the file, renews one record and writes everything back, all
 * in one turn for the file's path. Loading throws at the first invalid record, so recording never
 * replaces a file that it can't understand.
 */
import { join } from "node:path";
import { writeJsonAtomic } from "../private-file.ts";
import {
  ensureForgebaySshDir,
  ensureGitRemoteSshKey,
  type GitKeyPlace,
  resolveGitRemoteSshDir,
} from "./git-remote-ssh-key.ts";
import { type GitHostRecord, isHostRecord, normalizeHost, readHostEntries, renewHostRecord } from "./host-records.ts";
import { takeTurnAt } from "./take-turn-at.ts";

const DESCRIPTION = "Git remote SSH";

/** The Git hosts on which the account's key has been seen to work. */
export interface GitRemoteSshHostsState {
  version: 1;
  hosts: Record<string, GitHostRecord>;
}

export async function loadGitRemoteSshHostsState(place: GitKeyPlace = {}): Promise<GitRemoteSshHostsState> {
  const path = resolveHostsPath(place);
  const hosts = (await readHostEntries(path, "git remote SSH")).map(([host, record]) => {
    if (isHostRecord(record)) return [normalizeHost(host, DESCRIPTION), record];
    throw new Error(`Invalid git remote SSH host record for ${host} in ${path}. Remove the file to rebuild it.`);
  });
  return { version: 1, hosts: Object.fromEntries(hosts) };
}

/**
 * Replaces the whole file and takes no turn: a caller that changes a loaded state must hold the
 * turn from loading on.
 */
export async function writeGitRemoteSshHostsState(
  state: GitRemoteSshHostsState,
  place: GitKeyPlace = {},
): Promise<void> {
  await ensureForgebaySshDir(place.homeDir, place.accountScope);
  await writeJsonAtomic(resolveHostsPath(place), state);
}

/** Notes that a host has accepted the account's key. */
export async function recordGitRemoteSshHostVerification(
  host: string,
  place: GitKeyPlace = {},
): Promise<GitHostRecord> {
  const name = normalizeHost(host, DESCRIPTION);
  return takeTurnAt(resolveHostsPath(place), async () => {
    // Loaded within the turn: otherwise, two calls for different hosts could each write back a
    // file without the other's record.
    const [{ hosts }, key] = await Promise.all([loadGitRemoteSshHostsState(place), ensureGitRemoteSshKey(place)]);
    const record = renewHostRecord(hosts[name], key.publicKeyFingerprint);
    await writeGitRemoteSshHostsState({ version: 1, hosts: { ...hosts, [name]: record } }, place);
    return record;
  });
}

function resolveHostsPath(place: GitKeyPlace): string {
  return join(resolveGitRemoteSshDir(place), "git_remote_hosts.json");
}
