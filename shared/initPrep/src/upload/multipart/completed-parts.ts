/*
 * Keeps the recorded multipart parts and the byte counters of the state in step. Parts arrive as a
 * list or one by one during an upload, and both ways merge them into the recorded list. The
 * confirmed bytes are then computed from that list, so a part reported twice has no separate
 * counter to upset.
 */
import type { CompletedMultipartPart } from "../../state/multipart-upload-state.ts";
import { setUploadProgressState, type UploadState } from "../../state/upload-progress.ts";
import type { BundleUpload } from "../bundle-upload.ts";
import { calculateCompletedMultipartBytes, mergeCompletedMultipartParts } from "../transport/multipart-parts.ts";

type StateKeeper = Pick<BundleUpload, "changeState">;

/** Records in the state which parts storage has. Returns all parts that are recorded there. */
export async function persistMultipartCompletedParts(
  { changeState }: StateKeeper,
  completedParts: readonly CompletedMultipartPart[],
): Promise<CompletedMultipartPart[]> {
  // `changeState` returns a snapshot, so the merged list gets out through this variable. It stays
  // empty if the state has no multipart upload.
  let known: CompletedMultipartPart[] = [];
  await changeState(({ upload }) => {
    known = addCompletedParts(upload, completedParts);
  });
  return known;
}

/** Saves each part in the state once it is sent. Parts that complete during a save are saved together. */
export function createCompletedPartListener({ changeState }: StateKeeper) {
  let waiting: CompletedMultipartPart[] = [];
  let nextSave: Promise<unknown> | null = null;
  return (part: CompletedMultipartPart, { transferringBytes }: { transferringBytes: number }): Promise<unknown> => {
    waiting.push(part);
    // If parts 1, 2 and 3 complete before the callback runs, one save records all three and their
    // callers share its promise. The callback merges and resets without awaiting, so no part can
    // slip in between and get lost.
    nextSave ??= changeState(({ upload }) => {
      addCompletedParts(upload, waiting, transferringBytes);
      waiting = [];
      nextSave = null;
    });
    return nextSave;
  };
}

function addCompletedParts(
  upload: UploadState,
  completedParts: readonly CompletedMultipartPart[],
  transferringBytes = 0,
): CompletedMultipartPart[] {
  const { multipartUpload } = upload;
  if (!multipartUpload) return [];
  multipartUpload.completedParts = mergeCompletedMultipartParts(multipartUpload.completedParts, completedParts);
  showConfirmedBytes(upload, transferringBytes);
  return multipartUpload.completedParts;
}

/** Sets the counters to what storage has. */
export function showConfirmedBytes(upload: UploadState, transferringBytes = 0): void {
  const { multipartUpload, status, totalBytes } = upload;
  // Without a multipart upload there are no parts to count: nothing is confirmed while uploading,
  // and the whole size is confirmed in any other status.
  const confirmedBytes = multipartUpload
    ? calculateCompletedMultipartBytes(multipartUpload.completedParts ?? [], multipartUpload.parts)
    : status === "uploading"
      ? 0
      : (totalBytes ?? 0);
  setUploadProgressState({ confirmedBytes, totalBytes, transferringBytes, upload });
}
