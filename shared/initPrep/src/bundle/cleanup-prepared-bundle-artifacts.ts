import { rename, rm } from "node:fs/promises";
import { type JsonRecord, readText } from "@orvane/forgebay-core/read-value";
import { nameTemporary } from "@orvane/forgebay-core/replace-file";

/** Deletes the files of a prepared bundle. They hold copies of what the person chose, so none may stay behind. */
export async function cleanupPreparedBundleArtifacts(bundle: Readonly<JsonRecord> | null): Promise<void> {
  const paths = [bundle?.stagingRoot, bundle?.tarPath, bundle?.encryptedPath].map(readText).filter(Boolean);
  await Promise.all(
    paths.map(async (path) => {
      // Should the client end meanwhile, half a folder would pass for the bundle.
      const aside = nameTemporary(path);
      const place = await rename(path, aside).then(
        () => aside,
        () => path,
      );
      await rm(place, { recursive: true, force: true });
    }),
  );
}
