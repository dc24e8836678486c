/*
 * Implements images as closures over a function that yields their pixels, or null for an empty
 * image. The factory methods differ just in that function: encoded data is decoded on demand,
 * while bitmaps are passed on as they are. Resizing yields a new image and leaves the source
 * alone. Unreadable files and undecodable data don't throw; they give an empty image with size 0
 * by 0 and empty output.
 */
import { readFileSync } from "node:fs";
import { createRequire } from "node:module";
import type { PlatformImage, PlatformNativeImageFactory } from "../../../../apps/desktop/src/platform/images.ts";
import { type Pixels, resizePixels } from "./resize-pixels.ts";

export const nativeImage: PlatformNativeImageFactory = {
  createEmpty: () => createImage(Buffer.alloc(0)),
  createFromBitmap: (data, size) => imageOf(() => ({ ...size, data })),
  createFromBuffer: createImage,
  createFromPath(path) {
    try {
      return createImage(readFileSync(path));
    } catch {
      return createImage(Buffer.alloc(0));
    }
  },
};

/** An image from a PNG or JPEG file, decoded at its first use. Any other content makes an empty image. */
function createImage(encoded: Buffer): PlatformImage {
  let decoded: Pixels | null | undefined;
  const pixels = () => {
    decoded ??= decode(encoded);
    return decoded;
  };
  // Keeps the original PNG bytes so that `toPNG` can return them without encoding again.
  return imageOf(pixels, isPng(encoded) ? encoded : undefined);
}

function imageOf(pixels: () => Pixels | null, png?: Buffer): PlatformImage {
  return {
    isEmpty: () => !pixels(),
    getSize: () => ({ width: pixels()?.width ?? 0, height: pixels()?.height ?? 0 }),
    resize(options) {
      const source = pixels();
      if (!source) return imageOf(() => null);
      // A missing side follows from the ratio: a 2 by 1 image resized to width 64 gets height 64 /
      // 2 = 32. With neither side given, the size stays.
      const ratio = source.width / source.height;
      const width = options.width ?? (options.height ? options.height * ratio : source.width);
      const height = options.height ?? (options.width ? options.width / ratio : source.height);
      // At least one pixel each way: 1000 by 1 at width 10 would otherwise round to height 0.
      const resized = resizePixels(source, Math.max(1, Math.round(width)), Math.max(1, Math.round(height)));
      return imageOf(() => resized);
    },
    // A copy, so that changes by the caller don't reach the image's pixels.
    toBitmap: () => Buffer.from(pixels()?.data ?? []),
    toPNG() {
      const source = pixels();
      // Checked before `png` is used, so a damaged PNG gives no bytes instead of its broken ones.
      if (!source) return Buffer.alloc(0);
      return png ?? codecs().png.sync.write(source as never);
    },
    toJPEG(quality) {
      const source = pixels();
      return source ? codecs().jpeg.encode(source, quality).data : Buffer.alloc(0);
    },
  };
}

function decode(encoded: Buffer): Pixels | null {
  const { png, jpeg } = codecs();
  try {
    // Whatever lacks the PNG signature goes to the JPEG decoder, whose error then marks it as
    // empty.
    return isPng(encoded) ? png.sync.read(encoded) : jpeg.decode(encoded, { maxMemoryUsageInMB: 2048 });
  } catch {
    return null;
  }
}

function isPng(encoded: Buffer): boolean {
  return encoded.subarray(0, 4).equals(Buffer.from([0x89, 0x50, 0x4e, 0x47]));
}

/** Loaded late: most runs need them only after the first window stands. */
function codecs() {
  const require = createRequire(import.meta.url);
  return {
    png: (require("pngjs") as typeof import("pngjs")).PNG,
    jpeg: require("jpeg-js") as typeof import("jpeg-js"),
  };
}
