/*
 * Builds the manifest that describes an encrypted bundle, without calling the service or changing
 * the state. Sizes and digests come from packing, the place in storage from the upload session,
 * and the ids from the job and the project. What isn't known yet starts as null: the completed
 * part count, the remote key's id and the envelope's digest. Of the data key, only the digest is
 * included.
 */
import {
  DESKTOP_INIT_BUNDLE_COMPRESSION,
  DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
  DESKTOP_INIT_BUNDLE_ENCRYPTION,
} from "@orvane/forgebay-core/init-contract/bundle";
import { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { RepoIdentity } from "../project/repo-identity.ts";
import type { PreparedBundleRecord } from "../state/prepared-bundle.ts";
import type { DesktopInitUploadManifest } from "../state/upload-manifest.ts";
import type { EncryptedBundleResult } from "./packing/encrypt-bundle.ts";
import type { DesktopInitUploadSession } from "./upload-session.ts";

export function createUploadManifest({
  bundle: { categories, uncompressedSizeBytes },
  jobId,
  packed: { authTagBase64, ciphertextSha256, dataKeySha256, encryptedSizeBytes, ivBase64 },
  repo,
  session,
}: {
  bundle: Pick<PreparedBundleRecord, "categories" | "uncompressedSizeBytes">;
  jobId: string;
  packed: EncryptedBundleResult;
  repo: Pick<RepoIdentity, "fingerprint" | "projectId">;
  session: DesktopInitUploadSession;
}): DesktopInitUploadManifest {
  const { bucket, environment, expiresAt, objectKey, region, sessionId, uploadStrategy } = session;
  // Other strategies get null for the upload id and the part size. Resuming and aborting compare
  // this upload id with the one in the state before they go on.
  const isMultipart = uploadStrategy.kind === "multipart";
  // The encrypted size appears twice, for the bundle and for the stored object, and both values
  // must stay equal.
  return {
    version: DESKTOP_INIT_CONTRACT_VERSION,
    jobId,
    projectId: repo.projectId,
    projectFingerprint: repo.fingerprint,
    createdAt: new Date().toISOString(),
    compression: DESKTOP_INIT_BUNDLE_COMPRESSION,
    uncompressedSizeBytes,
    encryptedSizeBytes,
    categories: categories ?? {},
    object: {
      kind: "s3",
      environment,
      bucket,
      region,
      key: objectKey,
      sizeBytes: encryptedSizeBytes,
      ciphertextSha256,
      contentType: DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
      uploadSessionId: sessionId,
      multipartUploadId: isMultipart ? uploadStrategy.uploadId : null,
      partSizeBytes: isMultipart ? uploadStrategy.partSizeBytes : null,
      completedPartCount: null,
      expiresAt,
    },
    encryption: {
      algorithm: DESKTOP_INIT_BUNDLE_ENCRYPTION,
      keyEnvelopeStatus: "not_requested",
      dataKeySha256,
      ivBase64,
      authTagBase64,
      remotePublicKeyId: null,
      envelopeSha256: null,
    },
  };
}
