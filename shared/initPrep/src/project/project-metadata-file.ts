/*
 * Keeps small JSON records in the client's folder of a project and cleans them up again. Each
 * exported function first checks whether that folder is a link, since paths through it could lead
 * elsewhere. Reading then gives null and removal does nothing, but writing throws, so a caller
 * never takes an unsaved record for a saved one.
 */
import { lstat, rm, rmdir } from "node:fs/promises";
import { join } from "node:path";
import { writeJsonFile } from "@orvane/forgebay-core/private-file";
import { asRecord, type JsonRecord } from "@orvane/forgebay-core/read-value";
import { removeTemporaries } from "@orvane/forgebay-core/replace-file";
import { readRegularFile } from "./read-regular-file.ts";

/** The client's own folder in a project folder. */
export const PROJECT_METADATA_DIR_NAME = ".forgebay";

const MAX_BYTES = 16 * 1024 * 1024;

function resolveProjectMetadataPath(projectRoot: string, name: string): string {
  return join(projectRoot, PROJECT_METADATA_DIR_NAME, name);
}

/** The record in the file; null when there is none or it is of another version. */
export async function readProjectMetadata(projectRoot: string, name: string): Promise<Readonly<JsonRecord> | null> {
  if (await isMetadataDirLinked(projectRoot)) return null;
  // Stays outside the try: errors thrown by the read reach the caller instead of passing for a
  // missing record. Null text is parsed as JSON null and ends as null.
  const text = await readRegularFile(resolveProjectMetadataPath(projectRoot, name), MAX_BYTES);
  try {
    const record = asRecord(JSON.parse(text ?? "null"));
    return record?.version === 1 ? record : null;
  } catch {
    return null;
  }
}

export async function writeProjectMetadata(projectRoot: string, name: string, value: object): Promise<void> {
  if (await isMetadataDirLinked(projectRoot)) {
    throw new Error(`The project's ${PROJECT_METADATA_DIR_NAME} folder is a link. Replace it with a folder.`);
  }
  await writeJsonFile(resolveProjectMetadataPath(projectRoot, name), value);
}

export async function removeProjectMetadata(projectRoot: string, name: string): Promise<void> {
  if (await isMetadataDirLinked(projectRoot)) return;
  const path = resolveProjectMetadataPath(projectRoot, name);
  // With force, a file that is already gone is no error, so the temporaries beside it are still
  // removed.
  await rm(path, { force: true });
  await removeTemporaries(path);
}

export async function removeProjectMetadataDirIfEmpty(projectRoot: string): Promise<void> {
  if (await isMetadataDirLinked(projectRoot)) return;
  await rmdir(join(projectRoot, PROJECT_METADATA_DIR_NAME)).catch((error: NodeJS.ErrnoException) => {
    // A folder that is absent or still holds files is fine. Some systems report the latter as
    // EEXIST instead of ENOTEMPTY.
    if (!["ENOENT", "ENOTEMPTY", "EEXIST"].includes(error.code ?? "")) throw error;
  });
}

/** Whether the client's folder is a link: in a project from elsewhere, it may lead out of the project. */
async function isMetadataDirLinked(projectRoot: string): Promise<boolean> {
  // Uses lstat because stat would follow the link and describe its target. A folder that doesn't
  // exist yet counts as not linked, so a first write can go ahead.
  const info = await lstat(join(projectRoot, PROJECT_METADATA_DIR_NAME)).catch(() => null);
  return !!info?.isSymbolicLink();
}
