/*
 * Records in an account's folder whose account it is. Writing first makes sure of the folder, then
 * builds the record from the scope and stores it as JSON. Folder and file paths derive from the
 * same `place`, so they can't point to different accounts.
 */
import {
  type AccountPlace,
  type ForgebayAccountScope,
  resolveForgebayAccountDir,
  resolveForgebayAccountMetadataPath,
} from "./account-paths.ts";
import { ensurePrivateFolder, writeJsonAtomic } from "./private-file.ts";

export const FORGEBAY_ACCOUNT_LAYOUT_VERSION = 1;

export interface ForgebayAccountMetadata extends ForgebayAccountScope {
  layoutVersion: number;
  updatedAt: string;
}

/** Creates the account's folder for its owner alone. */
export function ensureForgebayAccountDir(place: AccountPlace): Promise<string> {
  return ensurePrivateFolder(resolveForgebayAccountDir(place));
}

/** Writes a file into the account's folder that says whose it is. */
export async function writeForgebayAccountMetadata(place: {
  accountScope: ForgebayAccountScope;
  homeDir?: string;
}): Promise<void> {
  // Must finish before the next step, which writes inside this folder.
  await ensureForgebayAccountDir(place);
  await writeJsonAtomic(resolveForgebayAccountMetadataPath(place), buildForgebayAccountMetadata(place.accountScope));
}

export function buildForgebayAccountMetadata(scope: ForgebayAccountScope): ForgebayAccountMetadata {
  const { version, namespace, accountKey, ownerKey, email } = scope;
  const updatedAt = new Date().toISOString();
  // The fields are picked by name, so extra properties that a scope object carries at run time
  // don't end up in the file.
  return { version, layoutVersion: FORGEBAY_ACCOUNT_LAYOUT_VERSION, namespace, accountKey, ownerKey, email, updatedAt };
}
