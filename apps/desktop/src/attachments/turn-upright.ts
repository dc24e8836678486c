/*
 * Rearranges a bitmap's pixels so that a photo with an Exif orientation from 2 to 8 is shown
 * upright; any other value returns the image itself.
 */
import type { PlatformImage, PlatformNativeImageFactory } from "../platform/images.ts";

const PIXEL_BYTES = 4;

/** Turns a picture upright. `orientation` is the result of `readJpegOrientation`. */
export function turnUpright(
  image: PlatformImage,
  orientation: number,
  images: Pick<PlatformNativeImageFactory, "createFromBitmap">,
): PlatformImage {
  if (orientation < 2 || orientation > 8) return image;
  const { width, height } = image.getSize();
  const source = image.toBitmap();
  const isFromRight = [2, 3, 7, 8].includes(orientation);
  const isFromBottom = [3, 4, 6, 7].includes(orientation);
  // The source pixel that becomes the top left one. For orientation 6 and 3 × 2 pixels it is pixel
  // 3, and the steps are -3 along a row and 1 along a column. The 2 × 3 result therefore takes
  // pixels 3, 0, then 4, 1, then 5, 2.
  const start = (isFromRight ? width - 1 : 0) + (isFromBottom ? (height - 1) * width : 0);
  const steps = [isFromRight ? -1 : 1, isFromBottom ? -width : width] as const;
  const isOnItsSide = orientation > 4;
  const [alongRow, alongColumn] = isOnItsSide ? [steps[1], steps[0]] : steps;
  const size = isOnItsSide ? { width: height, height: width } : { width, height };

  const turned = Buffer.allocUnsafe(source.length);
  let to = 0;
  for (let y = 0; y < size.height; y++) {
    for (let x = 0; x < size.width; x++) {
      const from = (start + x * alongRow + y * alongColumn) * PIXEL_BYTES;
      to = turned.writeUInt32LE(source.readUInt32LE(from), to);
    }
  }
  return images.createFromBitmap(turned, size);
}
