import { readFile } from "node:fs/promises";
import { asRecord, type JsonRecord } from "./read-value.ts";

/** The record in a file of the client's own; a damaged file says as little as a missing one. */
export async function readJsonRecord(path: string): Promise<Readonly<JsonRecord> | null> {
  try {
    return asRecord(JSON.parse(await readFile(path, "utf8")));
  } catch {
    return null;
  }
}
