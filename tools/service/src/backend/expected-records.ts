/*
 * Builds the records that a client's bundle manifest and key envelope have to match. Most plain
 * values come from the stored job and upload, so the client has to send back what the service
 * already holds; functions such as `isTime` check values that the client chooses itself. For the
 * envelope, the expected hash is instead computed from what the client sent.
 */
import { createHash } from "node:crypto";
import {
  DESKTOP_INIT_BUNDLE_COMPRESSION,
  DESKTOP_INIT_BUNDLE_ENCRYPTION,
} from "@orvane/forgebay-core/init-contract/bundle";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import { type ExpectedRecord, findMismatch, isBase64, isEqualTo, isSha256, isTime } from "../find-mismatch.ts";
import type { InitJob, Upload } from "../model/model.ts";
import { parseMessage } from "../parse-message.ts";
import { countParts } from "../storage/object-storage.ts";

export const STORAGE_PLACE = { environment: "practice", bucket: "orvane-practice", region: "local" };

/**
 * Both the envelope and the payload inside it have to name this algorithm.
 */
const ENVELOPE_ALGORITHM = "x25519-aes-256-gcm";

/** The manifest with which a client commits a bundle. It has to repeat the values of the upload session. */
export function expectUploadManifest(job: InitJob, upload: Upload): ExpectedRecord {
  // An upload in one piece has a null part size. Its manifest must then also give null for the
  // multipart id and the part count.
  const isMultipart = upload.partSizeBytes !== null;
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    jobId: job.jobId,
    projectId: job.projectId,
    projectFingerprint: job.projectFingerprint,
    createdAt: isTime,
    compression: DESKTOP_INIT_BUNDLE_COMPRESSION,
    uncompressedSizeBytes: upload.bundle?.uncompressedSizeBytes,
    encryptedSizeBytes: upload.sizeBytes,
    categories: isEqualTo(upload.bundle?.categories),
    object: {
      kind: "s3",
      ...STORAGE_PLACE,
      key: upload.objectKey,
      sizeBytes: upload.sizeBytes,
      ciphertextSha256: upload.sha256,
      contentType: upload.contentType,
      uploadSessionId: upload.sessionId,
      multipartUploadId: isMultipart ? upload.uploadId : null,
      partSizeBytes: upload.partSizeBytes,
      completedPartCount: isMultipart ? countParts(upload) : null,
      expiresAt: upload.expiresAt,
    },
    encryption: {
      algorithm: DESKTOP_INIT_BUNDLE_ENCRYPTION,
      keyEnvelopeStatus: "not_requested",
      dataKeySha256: isSha256,
      ivBase64: isBase64(12),
      authTagBase64: isBase64(16),
      remotePublicKeyId: null,
      envelopeSha256: null,
    },
  };
}

/** The bundle's key, encrypted for the job's machine. Checks only its form, as only the machine can decrypt it. */
export function expectKeyEnvelope(job: InitJob, { envelopeCiphertextBase64 }: Record<string, unknown>): ExpectedRecord {
  // `String` turns a missing or non-string value into text, so decoding and hashing don't throw on
  // it. The hash below covers the decoded bytes, not the base64 text.
  const payload = Buffer.from(String(envelopeCiphertextBase64), "base64");
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    jobId: job.jobId,
    remotePublicKeyId: job.remoteDecryptPublicKey?.id,
    algorithm: ENVELOPE_ALGORITHM,
    // Ignores the value it is passed, since `payload` already holds that field's bytes. Accepts
    // them only if they parse to a record that matches `ENVELOPE_PAYLOAD`.
    envelopeCiphertextBase64: () => findMismatch(parseMessage(payload), ENVELOPE_PAYLOAD) === null,
    envelopeSha256: createHash("sha256").update(payload).digest("hex"),
    createdAt: isTime,
  };
}

const ENVELOPE_PAYLOAD: ExpectedRecord = {
  version: 1,
  algorithm: ENVELOPE_ALGORITHM,
  ephemeralPublicKeyBase64: isBase64(32),
  saltBase64: isBase64(16),
  nonceBase64: isBase64(12),
  ciphertextBase64: isBase64(32),
  authTagBase64: isBase64(16),
};
