const ORIENTATION_TAG = 0x0112;

/** The photo's Exif orientation: 1 is upright; 2 to 8 are rotated, mirrored or both. */
export function readJpegOrientation(jpeg: Buffer): number {
  try {
    const exif = findExif(jpeg);
    return exif ? readOrientation(exif) : 1;
  } catch {
    // Treats a damaged photo as upright: an offset in it can point beyond the end.
    return 1;
  }
}

/** Searches the segments before the image data. Each starts with a marker of two bytes and the length of the rest. */
function findExif(jpeg: Buffer): Buffer | null {
  for (let at = 2; jpeg.readUInt8(at) === 0xff && jpeg.readUInt8(at + 1) !== 0xda; ) {
    const end = at + 2 + jpeg.readUInt16BE(at + 2);
    if (jpeg.toString("latin1", at + 4, at + 10) === "Exif\0\0") return jpeg.subarray(at + 10, end);
    at = end;
  }
  return null;
}

function readOrientation(exif: Buffer): number {
  const isLittleEndian = exif.toString("latin1", 0, 2) === "II";
  const readNumber = (at: number) => (isLittleEndian ? exif.readUInt16LE(at) : exif.readUInt16BE(at));
  const list = isLittleEndian ? exif.readUInt32LE(4) : exif.readUInt32BE(4);
  for (let index = 0; index < readNumber(list); index++) {
    const entry = list + 2 + index * 12;
    if (readNumber(entry) === ORIENTATION_TAG) return readNumber(entry + 8);
  }
  return 1;
}
