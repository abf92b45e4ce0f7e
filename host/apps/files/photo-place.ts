/** By the numbers that the format gives them, in bytes. */
const sizesOfTypes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];
const placeTag = 0x8825;

/** It stands before the picture, and no segment is longer. */
const longestHead = 200_000;
const exifMark = "Exif\0\0";
const placeInXmp = /(?<=exif:GPS\w+(?:="|>))[^"<]+/g;

/**
 * Phones write into each photo where it was taken, and nobody sees it there. On a page everybody could read where
 * the user lives. The rest of a JPEG stays as it is, byte by byte.
 */
export function withoutPlace(photo: Buffer): Buffer {
  if (photo.subarray(0, 2).toString("hex") !== "ffd8") return photo;
  const plain = Buffer.from(photo);
  const head = plain.toString("latin1", 0, longestHead);
  for (const { 0: value, index } of head.matchAll(placeInXmp))
    plain.fill(" ", index, index + value.length);
  const exif = head.indexOf(exifMark);
  if (exif < 0) return plain;
  try {
    clearPlace(plain.subarray(exif + exifMark.length));
  } catch {
    // What ends in the middle, other programs can't read either.
  }
  return plain;
}

function clearPlace(tiff: Buffer): void {
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const long = (at: number) => (isLittle ? tiff.readUInt32LE(at) : tiff.readUInt32BE(at));
  const entriesAt = (list: number) =>
    Array.from({ length: short(list) }, (_, index) => list + 2 + 12 * index);
  const pointer = entriesAt(long(4)).find((entry) => short(entry) === placeTag);
  if (pointer === undefined) return;
  const place = long(pointer + 8);
  const entries = entriesAt(place);
  for (const entry of entries) {
    const size = (sizesOfTypes[short(entry + 2)] ?? 0) * long(entry + 4);
    if (size > 4) tiff.fill(0, long(entry + 8), long(entry + 8) + size);
  }
  // A list without entries.
  tiff.fill(0, place, place + 2 + 12 * entries.length);
}
