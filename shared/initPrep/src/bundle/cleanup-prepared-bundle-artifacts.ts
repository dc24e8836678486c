import { rm } from "node:fs/promises";
import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";

/** Deletes the files of a prepared bundle. They hold copies of what the person chose, so none may stay behind. */
export async function cleanupPreparedBundleArtifacts(bundle: Readonly<JsonRecord> | null): Promise<void> {
  const paths = [bundle?.stagingRoot, bundle?.tarPath, bundle?.encryptedPath].map(readText).filter(Boolean);
  await Promise.all(paths.map((path) => rm(path, { recursive: true, force: true })));
}
