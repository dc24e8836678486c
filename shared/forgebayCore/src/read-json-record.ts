import { readFileIfPresent } from "./private-file.ts";
import { asRecord, type JsonRecord } from "./read-value.ts";

/** The record in a file of the client's own, where it only helps to have it: null for whatever reason there is none. */
export function readJsonRecord(path: string): Promise<Readonly<JsonRecord> | null> {
  return readStoredRecord(path).catch(() => null);
}

/**
 * The same for a file that holds what must not get lost: null only without a file, or for a damaged one. One that can't be
 * read at the moment, as when too many files are open, fails: taken for a missing one, it would be written over.
 */
export async function readStoredRecord(path: string): Promise<Readonly<JsonRecord> | null> {
  const content = await readFileIfPresent(path);
  try {
    return asRecord(JSON.parse(String(content)));
  } catch {
    return null;
  }
}
