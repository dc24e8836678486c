/*
 * Copies a file or folder from this computer to a service in three stages: a step in a separate
 * process writes a single temporary file, a session is opened for it, and the upload is completed.
 * The caller first inspects a path and then hands that inspection to the copy, which passes on its
 * real path rather than the path as written. One abort signal runs through the whole copy, and
 * every ending removes the temporary file and releases the power-save blocker.
 */
import { randomUUID } from "node:crypto";
import { rmSync } from "node:fs";
import { homedir } from "node:os";
import { join } from "node:path";
import type { PlatformPowerSaveBlocker } from "../../platform/system.ts";
import type { ComputerAccessCopyInspection, CopyableItem } from "../computer-access-copy-inspection.ts";
import { logLine } from "../log-line.ts";
import type { CopyFailureReason, CopyOutcome } from "./computer-access-copy.ts";
import { ensureCopiesFolder, findCopiesFolder, removeStaleCopies } from "./copies-folder.ts";
import { type FileStepOptions, runFileStep, STEP_TIMED_OUT } from "./run-file-step.ts";
import type { PreparedCopy } from "./worker/prepare-copy.ts";

export interface FilesDeps extends Pick<FileStepOptions, "forkWorker"> {
  home?: string;
  log(message: string): void;
  powerSaveBlocker: PlatformPowerSaveBlocker;
  /**
   * Limits each worker step, not the copy as a whole: the default of 600,000 ms is ten minutes,
   * and the upload isn't covered by it.
   */
  stepTimeoutMs?: number;
  transfers: CopyTransfers;
  userDataPath: string;
}

/** How a copy gets to the service. */
export interface CopyTransfers {
  createUploadSession(file: PreparedCopy & { fileName: string }): Promise<CopyUploadSession>;
  uploadFile(upload: {
    filePath: string;
    uploadSession: CopyUploadSession;
    signal: AbortSignal;
  }): Promise<{ completedParts: unknown[] }>;
  completeUpload(upload: CopyUploadSession & { completedParts: unknown[] }): Promise<unknown>;
  failUpload(upload: { transferId: string; failureReason: "stopped" | "upload_failed" }): Promise<unknown>;
}

export interface CopyUploadSession {
  transferId: string;
  uploadStrategy: string;
}

export type ComputerAccessFiles = ReturnType<typeof createComputerAccessFiles>;

/** Inspects what agents want copies of, and uploads the copies. */
export function createComputerAccessFiles({
  forkWorker,
  home = homedir(),
  log,
  powerSaveBlocker,
  stepTimeoutMs: timeoutMs = 600_000,
  transfers,
  userDataPath,
}: FilesDeps) {
  void removeStaleCopies(findCopiesFolder());
  return { copy, inspect };

  /** Rejects when the path exists but can't be read. */
  function inspect(rawPath: string): Promise<ComputerAccessCopyInspection> {
    return runFileStep("inspect", { rawPath, home, userDataPath }, { forkWorker, timeoutMs });
  }

  /** Never rejects. Copies only what was inspected, not what may have replaced it since. */
  async function copy({ inspection, signal }: { inspection: CopyableItem; signal: AbortSignal }): Promise<CopyOutcome> {
    const startedAt = performance.now();
    const { fileCount, itemKind, name, realPath } = inspection;
    const ending = itemKind === "folder" ? ".tar.gz" : "";
    // Looked up each time, since another user can take the folder's usual name at any time.
    const tempDir = findCopiesFolder();
    const outputPath = join(tempDir, randomUUID() + ending);
    const blocker = powerSaveBlocker.start("prevent-app-suspension");
    // Can run twice for one copy, on abort and again at the end. The second run is harmless
    // because `force` ignores a missing file.
    const discard = () => removeFile(outputPath);
    // Deletes the copy right away, since the client may be about to quit.
    signal.addEventListener("abort", discard, { once: true });
    // Holds the reason that fits the stage under way, so it must change before the call that it
    // explains. An EPERM from the upload would otherwise be reported as a denied read.
    let explain: (error: unknown) => CopyFailureReason = readFailureReason;
    let session: CopyUploadSession | null = null;
    try {
      await ensureCopiesFolder(tempDir);
      const args = { itemKind, realPath, outputPath };
      const prepared = await runFileStep("prepare", args, { forkWorker, signal, timeoutMs });
      explain = () => "upload_unavailable";
      session = await transfers.createUploadSession({ fileName: name + ending, ...prepared });
      explain = () => "upload_failed";
      const upload = await transfers.uploadFile({ filePath: outputPath, uploadSession: session, signal });
      // An upload may still resolve after a stop. Without this check, a stopped copy would be
      // completed at the service.
      signal.throwIfAborted();
      explain = () => "upload_unavailable";
      await transfers.completeUpload({ ...session, ...upload });
      const durationMs = Math.round(performance.now() - startedAt);
      const { transferId } = session;
      // The size and hash describe the uploaded file, so for a folder they are those of the
      // archive. The file count comes from the earlier inspection.
      const result = { kind: "get", itemKind, name, transferId, ...prepared, fileCount, durationMs } as const;
      return { outcome: "completed", failureReason: null, result };
    } catch (error) {
      // Without a session, the service has nothing to close. An error from this call is dropped,
      // so that it can't replace the outcome that is returned.
      if (session) {
        const failureReason = signal.aborted ? "stopped" : "upload_failed";
        await transfers.failUpload({ transferId: session.transferId, failureReason }).catch(() => {});
      }
      if (signal.aborted) return { outcome: "stopped", failureReason: null, result: null };
      log(logLine("desktop_computer_access_copy_failed", { error }));
      // The time limit is checked first, since it strikes while `explain` still reads error codes
      // and would turn it into "read_failed".
      const failureReason = readCode(error) === STEP_TIMED_OUT ? "timed_out" : explain(error);
      return { outcome: "failed", failureReason, result: null };
    } finally {
      powerSaveBlocker.stop(blocker);
      // Needed even after an abort has deleted the copy: the worker may have created the file
      // between that moment and its own end.
      discard();
    }
  }
}

/** Why a file or folder that exists couldn't be read. */
export function readFailureReason(error: unknown): "read_denied" | "read_failed" {
  // The code survives the trip from the worker because the reply carries it separately and
  // `runFileStep` puts it back on the error.
  const code = readCode(error);
  return code === "EPERM" || code === "EACCES" ? "read_denied" : "read_failed";
}

function removeFile(path: string): void {
  try {
    rmSync(path, { force: true });
  } catch {
    // Ignores a failure: the folder may belong to another user by now.
  }
}

function readCode(error: unknown): unknown {
  return (error as { code?: unknown } | null)?.code;
}
