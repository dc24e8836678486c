import { readFileIfPresent } from "./private-file.ts";
import { asRecord, type JsonRecord } from "./read-value.ts";

/** Reads one of the client's own files that it can do without. Null if no record can be read, for whatever reason. */
export function readJsonRecord(path: string): Promise<Readonly<JsonRecord> | null> {
  return readStoredRecord(path).catch(() => null);
}

/**
 * Reads a file whose content must not get lost: null only if it is missing or damaged. Throws if it can't be read at
 * the moment, for example because too many files are open: if it seemed to be missing, it would be overwritten.
 */
export async function readStoredRecord(path: string): Promise<Readonly<JsonRecord> | null> {
  const content = await readFileIfPresent(path);
  try {
    return asRecord(JSON.parse(String(content)));
  } catch {
    return null;
  }
}
