import { readFileIfPresent } from "../private-file.ts";
import { isRecord, type JsonRecord, readText } from "../read-value.ts";

/** Says that a Git host knows a key. */
export interface GitHostRecord {
  publicKeyFingerprint: string;
  addedAt: string;
  lastVerifiedAt: string;
}

/** Reads the entries of a file of host records; none if the file is missing. */
export async function readHostEntries(path: string, description: string): Promise<[host: string, entry: unknown][]> {
  const content = await readFileIfPresent(path);
  if (!content) return [];
  const state: unknown = JSON.parse(content.toString("utf8"));
  if (isRecord(state) && state.version === 1 && isRecord(state.hosts)) return Object.entries(state.hosts);
  throw new Error(`Invalid ${description} host metadata in ${path}. Remove the file to rebuild it.`);
}

export function isHostRecord(value: unknown): value is GitHostRecord & JsonRecord {
  return (
    isRecord(value) &&
    [value.publicKeyFingerprint, value.addedAt, value.lastVerifiedAt].every((text) => typeof text === "string" && text)
  );
}

export function normalizeHost(host: string, description: string): string {
  const normalized = readText(host).toLowerCase();
  if (!normalized) throw new Error(`${description} host is required.`);
  return normalized;
}

/** The record of a host that has just accepted the key. A host that was recorded before keeps its `addedAt`. */
export function renewHostRecord(existing: GitHostRecord | undefined, publicKeyFingerprint: string): GitHostRecord {
  const now = new Date().toISOString();
  return { publicKeyFingerprint, addedAt: existing?.addedAt ?? now, lastVerifiedAt: now };
}
