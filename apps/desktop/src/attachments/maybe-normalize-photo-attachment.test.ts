/*
 * Checks with the platform's real image codec that photos come out upright for each EXIF
 * orientation. A photo with four coloured quarters is encoded, gets handmade metadata, and goes
 * through the normalization; the colours of the result's quarters then tell how it was turned.
 */
import { nativeImage } from "@orvane/shell/system/native-image";
import { expect, test } from "vitest";
import { maybeNormalizePhotoAttachment } from "./maybe-normalize-photo-attachment.ts";

/**
 * Wider than the limit of 2,048, so that each photo is normalized although its file is small.
 */
const WIDTH = 2_400;
const HEIGHT = 16;
const COLORS = { red: [255, 0, 0], green: [0, 255, 0], blue: [0, 0, 255], white: [255, 255, 255] };

/** Creates a photo with a red and a green quarter above a blue and a white one. */
function takePhoto(exif: Buffer): Buffer {
  // The test's look function reads the channels in the order written here, so the result doesn't
  // depend on which one the platform puts first.
  const pixels = Array.from({ length: WIDTH * HEIGHT }, (_, index) => {
    const isRight = index % WIDTH >= WIDTH / 2;
    const isBelow = index >= (WIDTH * HEIGHT) / 2;
    return [...(isBelow ? [COLORS.blue, COLORS.white] : [COLORS.red, COLORS.green])[isRight ? 1 : 0]!, 255];
  });
  const jpeg = nativeImage.createFromBitmap(Buffer.from(pixels.flat()), { width: WIDTH, height: HEIGHT }).toJPEG(100);
  // An APP1 segment. Its length counts its own 2 bytes and the 6 of "Exif" with two zeros, hence 8
  // more than the metadata.
  const head = Buffer.from([0xff, 0xe1, 0, exif.length + 8, ...Buffer.from("Exif\0\0")]);
  // The segment belongs right behind the two bytes that start every JPEG.
  return Buffer.concat([jpeg.subarray(0, 2), head, exif, jpeg.subarray(2)]);
}

/**
 * A big-endian TIFF header and a directory with a single entry, tag 0x0112 for the orientation.
 * The variant below has the same in little-endian order.
 */
const inOrder = (orientation: number) =>
  Buffer.from([...Buffer.from("MM"), 0, 42, 0, 0, 0, 8, 0, 1, 1, 0x12, 0, 3, 0, 0, 0, 1, 0, orientation, 0, 0]);
const swapped = (orientation: number) =>
  Buffer.from([...Buffer.from("II"), 42, 0, 8, 0, 0, 0, 1, 0, 0x12, 1, 3, 0, 1, 0, 0, 0, orientation, 0, 0, 0]);

/** Whether a picture is wide or tall, and the colours of its quarters, row by row. */
function look(jpeg: Buffer | null): string {
  const image = nativeImage.createFromBuffer(jpeg!);
  const { width, height } = image.getSize();
  const pixels = image.toBitmap();
  const quarters = [0.25, 0.75].flatMap((y) =>
    [0.25, 0.75].map((x) => {
      const at = (Math.floor(height * y) * width + Math.floor(width * x)) * 4;
      // JPEG changes colours slightly, so a channel counts as on above the middle.
      const [red, green, blue] = [...pixels.subarray(at, at + 3)].map((value) => value > 128);
      return red && green && blue ? "white" : red ? "red" : green ? "green" : blue ? "blue" : "black";
    }),
  );
  return `${width > height ? "wide" : "tall"}: ${quarters.join(" ")}`;
}

// Orientations 5 to 8 swap width and height, hence "tall". The damaged metadata ends inside its
// only entry.
test.each([
  ["upright", inOrder(1), "wide: red green blue white"],
  ["mirrored", swapped(2), "wide: green red white blue"],
  ["upside down", inOrder(3), "wide: white blue green red"],
  ["upside down and mirrored", swapped(4), "wide: blue white red green"],
  ["on its left side and mirrored", inOrder(5), "tall: red blue green white"],
  ["on its left side", swapped(6), "tall: blue red white green"],
  ["on its right side and mirrored", inOrder(7), "tall: white green blue red"],
  ["on its right side", swapped(8), "tall: green white red blue"],
  ["with an unknown orientation", inOrder(9), "wide: red green blue white"],
  ["with damaged metadata", inOrder(6).subarray(0, 12), "wide: red green blue white"],
])("a photo that is stored %s is shown upright", (_name, exif, seen) => {
  expect(look(maybeNormalizePhotoAttachment({ content: takePhoto(exif), mimeType: "image/jpeg" }, nativeImage))).toBe(
    seen,
  );
});
