import type { DesktopLocalPrepState } from "../../state/local-prep-state.ts";
import { isUploadCommitted } from "../../state/upload-progress.ts";
import type { CallInitJobService } from "../init-job-service.ts";
import { buildMultipartUploadRequest } from "./multipart-upload-calls.ts";

/** Has storage delete the parts of an abandoned upload. Ignores errors: storage deletes them some day by itself. */
export async function abortUncommittedMultipartUploadFromState(
  call: CallInitJobService,
  state: DesktopLocalPrepState | null,
): Promise<void> {
  const { manifest, multipartUpload } = state?.upload ?? {};
  if (!state || !manifest || !multipartUpload?.uploadId || isUploadCommitted(state.upload)) return;
  try {
    if (manifest.object.multipartUploadId !== multipartUpload.uploadId) return;
    await call("abortDesktopInitMultipartUpload", buildMultipartUploadRequest(manifest));
  } catch {}
}
