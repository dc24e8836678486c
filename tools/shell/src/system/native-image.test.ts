/*
 * Checks that images survive decoding, resizing and encoding, and that unusable input gives an
 * empty image instead of an error.
 */
import { PNG } from "pngjs";
import { expect, test } from "vitest";
import { nativeImage } from "./native-image.ts";

const twoPixels = new PNG({ width: 2, height: 1 });
// One opaque red pixel, then one opaque blue pixel.
twoPixels.data = Buffer.from([255, 0, 0, 255, 0, 0, 255, 255]);
const png = PNG.sync.write(twoPixels);

test("pictures keep their size and colours as JPEG and as PNG", () => {
  const large = nativeImage.createFromBuffer(png).resize({ width: 64 });
  expect(large.getSize()).toEqual({ width: 64, height: 32 });
  const jpeg = large.toJPEG(90);
  // JPEG data starts with these two bytes.
  expect([...jpeg.subarray(0, 2)]).toEqual([0xff, 0xd8]);
  const small = nativeImage.createFromBuffer(jpeg).resize({ width: 2, height: 1 });
  const [red, green, blue] = PNG.sync.read(small.toPNG()).data;
  // JPEG loses detail, so the red pixel is held to limits, not exact values.
  expect({ redder: red! > 240, green: green! > 15, blue: blue! > 15 }).toEqual({
    redder: true,
    green: false,
    blue: false,
  });
});

// The damaged file keeps its PNG signature, so it reaches the PNG decoder and fails there.
test.each([
  ["no bytes", nativeImage.createEmpty()],
  ["a missing file", nativeImage.createFromPath("/nowhere.png")],
  ["a damaged file", nativeImage.createFromBuffer(png.subarray(0, 40))],
  ["another format", nativeImage.createFromBuffer(Buffer.from("GIF89a"))],
])("makes an empty image of %s", (_name, image) => {
  expect(image.isEmpty()).toBe(true);
  expect(image.resize({ width: 5 }).toPNG()).toHaveLength(0);
});
