import type {
  DESKTOP_INIT_BUNDLE_COMPRESSION,
  DESKTOP_INIT_BUNDLE_CONTENT_TYPE,
  DESKTOP_INIT_BUNDLE_ENCRYPTION,
} from "@orvane/forgebay-core/init-contract/bundle";
import type { DESKTOP_INIT_CONTRACT_VERSION } from "@orvane/forgebay-core/init-contract/contract-version";
import type { BundleByteCategories } from "../bundle/bundle-inventory.ts";

/** What the service is told of an uploaded bundle, and passes on to the machine that opens it. */
export interface DesktopInitUploadManifest {
  version: typeof DESKTOP_INIT_CONTRACT_VERSION;
  jobId: string;
  projectId: string;
  projectFingerprint: string;
  createdAt: string;
  compression: typeof DESKTOP_INIT_BUNDLE_COMPRESSION;
  uncompressedSizeBytes: number;
  encryptedSizeBytes: number;
  categories: BundleByteCategories;
  object: {
    kind: "s3";
    environment: unknown;
    bucket: unknown;
    region: unknown;
    key: unknown;
    sizeBytes: number;
    ciphertextSha256: string;
    contentType: typeof DESKTOP_INIT_BUNDLE_CONTENT_TYPE;
    uploadSessionId: string;
    /** This field and the next two are null if the bundle was uploaded in one piece. */
    multipartUploadId: string | null;
    partSizeBytes: number | null;
    completedPartCount: number | null;
    expiresAt: string;
  };
  encryption: {
    algorithm: typeof DESKTOP_INIT_BUNDLE_ENCRYPTION;
    /** How far the bundle's key is on its way to the machine. The service updates this. */
    keyEnvelopeStatus: "not_requested" | "envelope_committed" | "extracted";
    dataKeySha256: string;
    ivBase64: string;
    authTagBase64: string;
    remotePublicKeyId: string | null;
    envelopeSha256: string | null;
  };
}
