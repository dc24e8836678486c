/** Four bytes for each pixel: red, green, blue, alpha. */
export interface Pixels {
  width: number;
  height: number;
  data: Uint8Array;
}

/** Each new pixel is the mean of those that it covers. */
export function resizePixels(source: Pixels, width: number, height: number): Pixels {
  const data = Buffer.alloc(width * height * 4);
  for (let y = 0; y < height; y++) {
    const [top, bottom] = covered(y, source.height / height);
    for (let x = 0; x < width; x++) {
      const [left, right] = covered(x, source.width / width);
      const sum = [0, 0, 0, 0];
      for (let row = top; row < bottom; row++) {
        for (let column = left; column < right; column++) {
          // Pixels lie row by row: in a source 3 wide, column 2 of row 1 starts at (1 * 3 + 2) * 4
          // = 20.
          const at = (row * source.width + column) * 4;
          for (let channel = 0; channel < 4; channel++) sum[channel]! += source.data[at + channel]!;
        }
      }
      const count = (bottom - top) * (right - left);
      // Storing in a byte drops the fraction: the mean of 255 and 0 is 127.5 and becomes 127.
      for (let channel = 0; channel < 4; channel++) data[(y * width + x) * 4 + channel] = sum[channel]! / count;
    }
  }
  return { width, height, data };
}

function covered(index: number, scale: number): [from: number, to: number] {
  const from = Math.floor(index * scale);
  // `to` is exclusive. Shrinking 5 pixels to 2 gives 0–2 and 2–5. When enlarging, the range would
  // often be empty, so it takes at least one pixel, which also keeps `count` above zero.
  return [from, Math.max(from + 1, Math.floor((index + 1) * scale))];
}
