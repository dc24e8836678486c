/*
 * Translates between image MIME types and file extensions through one table.
 */
import { extname } from "node:path";

const IMAGE_MIME_TYPES_BY_EXTENSION = {
  ".avif": "image/avif",
  ".bmp": "image/bmp",
  ".gif": "image/gif",
  ".heic": "image/heic",
  ".heif": "image/heif",
  ".jpeg": "image/jpeg",
  ".jpg": "image/jpeg",
  ".png": "image/png",
  ".svg": "image/svg+xml",
  ".tif": "image/tiff",
  ".tiff": "image/tiff",
  ".webp": "image/webp",
};
const ENTRIES = Object.entries(IMAGE_MIME_TYPES_BY_EXTENSION);

/** The MIME type of a picture, by its file's extension; null for all other files. */
export function guessMimeTypeFromPath(path: string): string | null {
  const extension = extname(path).toLowerCase();
  return ENTRIES.find(([known]) => known === extension)?.[1] ?? null;
}

/**
 * The first match in the table wins where extensions share a type: image/jpeg gives .jpeg, and
 * image/tiff gives .tif. Unknown types give an empty string.
 */
export function extensionForMimeType(mimeType: string): string {
  return ENTRIES.find(([, known]) => known === mimeType)?.[0] ?? "";
}
