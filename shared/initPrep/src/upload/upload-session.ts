import { asRecord, isRecord, readRecord, readText } from "@orvane/forgebay-core/read-value";
import type { MultipartUploadState } from "../state/multipart-upload-state.ts";
import { normalizeMultipartPartNumberForLocal } from "./transport/multipart-parts.ts";
import type { MultipartUploadPartRange } from "./transport/upload-file-part-with-retries.ts";

/** Where to upload the bundle. The URLs are secrets: anyone who has one can write there. */
export interface DesktopInitUploadSession {
  sessionId: string;
  environment: unknown;
  bucket: unknown;
  region: unknown;
  objectKey: unknown;
  expiresAt: string;
  /** Used if the bundle is uploaded in one piece. */
  uploadUrl: string;
  requiredHeaders: Readonly<Record<string, string>>;
  uploadStrategy: DesktopInitUploadStrategy;
}

export type DesktopInitUploadStrategy =
  | { kind: "single_put" }
  | { kind: "multipart"; uploadId: string; partSizeBytes: number; parts: MultipartUploadPartRange[] };

export function readUploadSession(answer: unknown, sizeBytes: number): DesktopInitUploadSession {
  const { bucket, environment, expiresAt, objectKey, region, requiredHeaders, sessionId, ...session } =
    readRecord(answer);
  return {
    sessionId: readText(sessionId),
    ...{ environment, bucket, region, objectKey },
    expiresAt: readText(expiresAt),
    uploadUrl: readText(session.uploadUrl),
    requiredHeaders: readRecord(requiredHeaders) as Record<string, string>,
    uploadStrategy: readUploadStrategy(session.uploadStrategy, sizeBytes),
  };
}

function readUploadStrategy(value: unknown, sizeBytes: number): DesktopInitUploadStrategy {
  const strategy = asRecord(value);
  if (strategy?.kind !== "multipart") return { kind: "single_put" };
  const list = Array.isArray(strategy.parts) ? strategy.parts.filter(isRecord) : [];
  const parts = list.map(({ endByteExclusive, partNumber, startByte, uploadUrl }) => ({
    partNumber: normalizeMultipartPartNumberForLocal(partNumber),
    startByte: Number(startByte),
    endByteExclusive: Number(endByteExclusive),
    uploadUrl: readText(uploadUrl),
  }));
  // The parts must cover the whole file: a gap would go unnoticed until the machine fails to open the bundle.
  const end = parts
    .toSorted((a, b) => a.startByte - b.startByte)
    .reduce((position, part) => (part.startByte === position ? part.endByteExclusive : Number.NaN), 0);
  if (end !== sizeBytes) throw new Error("Desktop init upload session does not cover the bundle.");
  return {
    kind: "multipart",
    uploadId: readText(strategy.uploadId),
    partSizeBytes: Number(strategy.partSizeBytes),
    parts,
  };
}

/** The state from which a later run of the client resumes a multipart upload. Null for an upload in one piece. */
export function createMultipartUploadState({
  expiresAt,
  uploadStrategy,
}: Pick<DesktopInitUploadSession, "expiresAt" | "uploadStrategy">): MultipartUploadState | null {
  if (uploadStrategy.kind !== "multipart") return null;
  const { parts, partSizeBytes, uploadId } = uploadStrategy;
  return {
    uploadId,
    partSizeBytes,
    expiresAt,
    parts: parts.map(({ endByteExclusive, partNumber, startByte }) => ({ partNumber, startByte, endByteExclusive })),
    completedParts: [],
  };
}

const MULTIPART_UPLOAD_URL_REFRESH_SKEW_MS = 15 * 60_000;

/** Whether the upload URLs expire too soon to begin with them. */
export function shouldRefreshMultipartUploadUrlsBeforeUpload(expiresAt: string): boolean {
  return !(Date.parse(expiresAt) - Date.now() > MULTIPART_UPLOAD_URL_REFRESH_SKEW_MS);
}
