import type { LocalPrepContext } from "../context/local-prep-context.ts";
import type { DesktopLocalPrepSnapshot } from "../state/local-prep-snapshot.ts";
import type { createPrepareBundle } from "./prepare-bundle.ts";
import type { BundleRequest, Sent } from "./requests.ts";
import type { createUploadPreparedBundle } from "./upload-prepared-bundle.ts";

/** Makes the bundle, and uploads it if that succeeds. */
export function createPackageAndUpload({
  prepareBundle,
  uploadPreparedBundle,
}: {
  prepareBundle: ReturnType<typeof createPrepareBundle>;
  uploadPreparedBundle: ReturnType<typeof createUploadPreparedBundle>;
}) {
  return async function packageAndUpload(
    context: LocalPrepContext,
    request: Sent<BundleRequest>,
  ): Promise<DesktopLocalPrepSnapshot> {
    const prepared = await prepareBundle(context, request);
    return prepared.latestError ? prepared : uploadPreparedBundle(context, request);
  };
}
