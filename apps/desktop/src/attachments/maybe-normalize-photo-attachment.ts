/*
 * Re-encodes a large photo as an upright JPEG that fits the maximum dimension. The type is checked
 * before the costly decoding, and null at any step tells the caller to go on with the original
 * bytes.
 */
import type { PlatformNativeImageFactory } from "../platform/images.ts";
import { readJpegOrientation } from "./read-jpeg-orientation.ts";
import { turnUpright } from "./turn-upright.ts";

export type PhotoImages = Pick<PlatformNativeImageFactory, "createFromBitmap" | "createFromBuffer">;

/**
 * PNG, GIF and SVG files aren't listed, so they are never re-encoded, however large. Null is in
 * the element type so that an unknown type can be looked up.
 */
const NORMALIZED_PHOTO_MIME_TYPES: readonly (string | null)[] = [
  "image/avif",
  "image/bmp",
  "image/heic",
  "image/heif",
  "image/jpeg",
  "image/jpg",
  "image/tiff",
  "image/webp",
];
const NORMALIZED_PHOTO_MAX_DIMENSION = 2_048;
const NORMALIZED_PHOTO_JPEG_QUALITY = 82;
const NORMALIZED_PHOTO_MAX_SOURCE_BYTES = 4 * 1024 ** 2;

/** A large photo as a smaller JPEG. Null for smaller photos, other files, and photos that can't be decoded. */
export function maybeNormalizePhotoAttachment(
  { content, mimeType }: { content: Buffer; mimeType: string | null },
  images: PhotoImages | null,
): Buffer | null {
  if (!images || !NORMALIZED_PHOTO_MIME_TYPES.includes(mimeType)) return null;
  const image = images.createFromBuffer(content);
  if (image.isEmpty()) return null;
  const { width, height } = image.getSize();
  if (!(width > 0 && height > 0) || !shouldNormalizePhotoAttachment(content.length, width, height)) return null;
  // For 4,000 by 3,000 the scale is 0.512, which gives 2,048 by 1,536. The cap at 1 keeps a photo
  // that is large only in bytes from being enlarged.
  const scale = Math.min(1, NORMALIZED_PHOTO_MAX_DIMENSION / Math.max(width, height));
  const scaled = (edge: number) => Math.max(1, Math.round(edge * scale));
  const target = scale < 1 ? image.resize({ width: scaled(width), height: scaled(height), quality: "best" }) : image;
  // The decoder doesn't apply the photo's orientation, and the new file doesn't contain it.
  const jpeg = turnUpright(target, readJpegOrientation(content), images).toJPEG(NORMALIZED_PHOTO_JPEG_QUALITY);
  return jpeg.length > 0 ? jpeg : null;
}

function shouldNormalizePhotoAttachment(sizeBytes: number, width: number, height: number): boolean {
  return sizeBytes > NORMALIZED_PHOTO_MAX_SOURCE_BYTES || Math.max(width, height) > NORMALIZED_PHOTO_MAX_DIMENSION;
}
