export const DESKTOP_INIT_BUNDLE_CONTENT_TYPE = "application/octet-stream";
export const DESKTOP_INIT_BUNDLE_COMPRESSION = "tar_gzip";
export const DESKTOP_INIT_BUNDLE_ENCRYPTION = "aes-256-gcm";

/** Lifetimes of the service's presigned addresses. */
export const DESKTOP_INIT_UPLOAD_URL_TTL_SECONDS = 4 * 60 * 60;
export const DESKTOP_INIT_DOWNLOAD_URL_TTL_SECONDS = 5 * 60;

/** Largest size of a bundle's files before they are packed. */
export const DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES = 15 * 1024 ** 3;
/** Largest sum of a bundle's size before packing and its encrypted size. */
export const DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES = 25 * 1024 ** 3;

export const DESKTOP_INIT_SHELL_ENV_CAPTURE_TIMEOUT_MS = 15_000;
export const DESKTOP_INIT_SHELL_ENV_CAPTURE_MAX_BYTES = 1024 ** 2;

/** Version of the manifest of a repository's uncommitted changes. */
export const DESKTOP_INIT_DIRTY_PAYLOAD_VERSION = 2;

export type DesktopInitBundleSizeReason = "uncompressed_limit_exceeded" | "combined_limit_exceeded";

export interface DesktopInitBundleSizeEvaluation {
  ok: boolean;
  reasons: DesktopInitBundleSizeReason[];
}

/** Before encryption, pass 0 as the encrypted size. */
export function evaluateDesktopInitBundleSize(sizes: {
  uncompressedSizeBytes: number;
  encryptedSizeBytes: number;
}): DesktopInitBundleSizeEvaluation {
  const reasons: DesktopInitBundleSizeReason[] = [];
  if (sizes.uncompressedSizeBytes > DESKTOP_INIT_MAX_UNCOMPRESSED_BUNDLE_BYTES) {
    reasons.push("uncompressed_limit_exceeded");
  }
  if (sizes.uncompressedSizeBytes + sizes.encryptedSizeBytes > DESKTOP_INIT_MAX_COMBINED_BUNDLE_BYTES) {
    reasons.push("combined_limit_exceeded");
  }
  return { ok: reasons.length === 0, reasons };
}
