/*
 * Sends the missing parts of a bundle and recovers from interruptions. After a round fails with a
 * retryable error, it resets the counters, waits, and asks which parts have arrived, so the next
 * round sends only the rest. Completed parts are also recorded in the state during a round, and
 * that record takes over when the service can't be reached. Other errors end the upload at once.
 */
import { isServiceRefusal } from "@orvane/forgebay-core/service-refusal";
import type { CompletedMultipartPart, MultipartPartRange } from "../../state/multipart-upload-state.ts";
import type { DesktopInitUploadManifest } from "../../state/upload-manifest.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import {
  createDesktopInitBundleUploadInterruptedError,
  isRetryableDesktopInitUploadError,
} from "../transport/upload-errors.ts";
import type { MultipartUploadPartRange } from "../transport/upload-file-part-with-retries.ts";
import { uploadMultipartFileWithProgress } from "../transport/upload-multipart-file-with-progress.ts";
import {
  createProgressListener,
  createUploadRetryHandlers,
  RECONNECTING_MESSAGE,
} from "../upload-progress-messages.ts";
import { createCompletedPartListener, persistMultipartCompletedParts, showConfirmedBytes } from "./completed-parts.ts";
import { listRemoteMultipartCompletedParts, refreshMultipartUploadPartUrls } from "./multipart-upload-calls.ts";

export const UPLOADING_PARTS_MESSAGE = "Uploading encrypted bundle parts.";

/**
 * Includes the first round, so there are at most two waits: 1,000 ms after round 1 and 2,000 ms
 * after round 2. A failure in round 3 is final.
 */
const MULTIPART_UPLOAD_RECOVERY_ROUND_COUNT = 3;
const MULTIPART_UPLOAD_RECOVERY_BASE_DELAY_MS = 1_000;

export interface MissingPartsUpload {
  completedParts: readonly CompletedMultipartPart[];
  encryptedPath: string;
  manifest: DesktopInitUploadManifest;
  partsToUpload: readonly MultipartUploadPartRange[];
}

/**
 * Sends parts in several rounds. Between them, asks which parts storage has, since an answer may have been lost.
 * Returns all parts that storage has in the end.
 */
export async function uploadMissingMultipartParts(
  upload: BundleUpload,
  { completedParts, encryptedPath, manifest, partsToUpload }: MissingPartsUpload,
): Promise<CompletedMultipartPart[]> {
  // The ranges of the whole bundle, which are needed after a failed round to work out what is
  // still missing. `partsToUpload` covers only what was missing at the start.
  const { parts: allParts = [] } = (await upload.requireState()).upload.multipartUpload ?? {};
  let rest = { completedParts, parts: partsToUpload };
  for (let round = 1; ; round += 1) {
    try {
      // The `await` matters: without it, a failed upload would leave the function without passing
      // through the catch below.
      return await uploadMultipartFileWithProgress({
        ...rest,
        allParts,
        filePath: encryptedPath,
        totalBytes: manifest.encryptedSizeBytes,
        ...createUploadRetryHandlers(upload, UPLOADING_PARTS_MESSAGE),
        onPartComplete: createCompletedPartListener(upload),
        onProgress: createProgressListener(upload),
        // The map is sure to have this part, because the refresh throws if a requested URL is
        // missing.
        refreshPartUploadUrl: async (partNumber) =>
          (await refreshMultipartUploadPartUrls(upload, { manifest, partNumbers: [partNumber] })).get(partNumber)!,
        signal: upload.signal,
        timing: upload.timing,
      });
    } catch (error) {
      if (!isRetryableDesktopInitUploadError(error)) throw error;
      if (round === MULTIPART_UPLOAD_RECOVERY_ROUND_COUNT) throw createDesktopInitBundleUploadInterruptedError(error);
    }
    // What was in transit when the round failed has to be sent again, so the counters go back to
    // the completed parts.
    await upload.changeState((state) => {
      state.currentMessage = RECONNECTING_MESSAGE;
      showConfirmedBytes(state.upload);
    });
    await upload.timing.wait(MULTIPART_UPLOAD_RECOVERY_BASE_DELAY_MS * 2 ** (round - 1), upload.signal);
    rest = await buildMissingMultipartUploadParts(upload, { allParts, manifest }).catch(async (error: unknown) => {
      // Without a network, the service can't be asked, either. Relies on the parts that the state lists.
      if (isServiceRefusal(error) || upload.signal.aborted) throw error;
      // Adding an empty list is a way to read the recorded parts and update the counters. The
      // parts that remain keep the upload URLs they had.
      const known = await persistMultipartCompletedParts(upload, []);
      return { completedParts: known, parts: rest.parts.filter(isMissingIn(known)) };
    });
    // A round can fail although storage has everything, for instance when only the answer to the
    // last part was lost. No further round is needed then.
    if (rest.parts.length === 0) return [...rest.completedParts];
  }
}

/** The parts that storage lacks, with new upload URLs. */
export async function buildMissingMultipartUploadParts(
  upload: BundleUpload,
  { allParts, manifest }: { allParts: readonly MultipartPartRange[]; manifest: DesktopInitUploadManifest },
): Promise<{ completedParts: CompletedMultipartPart[]; parts: MultipartUploadPartRange[] }> {
  const stored = await listRemoteMultipartCompletedParts(upload, manifest);
  // Saved before the URLs are requested, so the list isn't lost if that request fails.
  const completedParts = await persistMultipartCompletedParts(upload, stored);
  const missing = allParts.filter(isMissingIn(completedParts));
  // With nothing missing, the service isn't asked for URLs.
  if (missing.length === 0) return { completedParts, parts: [] };
  const partNumbers = missing.map(({ partNumber }) => partNumber);
  const urls = await refreshMultipartUploadPartUrls(upload, { manifest, partNumbers });
  return { completedParts, parts: missing.map((part) => ({ ...part, uploadUrl: urls.get(part.partNumber)! })) };
}

/**
 * Compares by part number alone. With parts 1 and 3 completed out of 1 to 4, the filter keeps 2
 * and 4.
 */
function isMissingIn(completedParts: readonly CompletedMultipartPart[]) {
  const completed = new Set(completedParts.map(({ partNumber }) => partNumber));
  return ({ partNumber }: MultipartPartRange) => !completed.has(partNumber);
}
