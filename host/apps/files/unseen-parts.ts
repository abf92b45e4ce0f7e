/** By the numbers that the format gives them, in bytes. */
const sizesOfTypes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8];
const placeTag = 0x8825;
const thumbnailTags = { start: 0x201, length: 0x202 };

/** It stands before the picture, and no segment is longer. */
const longestHead = 200_000;
const exifMark = "Exif\0\0";
const placeInXmp = /(?<=exif:GPS\w+(?:="|>))[^"<]+/g;

const endOfPng = Buffer.from("IEND\xaeB`\x82", "latin1");
const startOfFilm = /\0{3}[^]ftyp(?:3gp|avc1|iso\w|M4V |mp4|qt {2})/;

const isJpeg = (picture: Buffer) => picture.toString("hex", 0, 2) === "ffd8";

/**
 * What stands behind a picture, where no program shows it: phones append the seconds around a photo, with their
 * sound, and some programs leave there what the user has cut off a screenshot.
 */
export function withoutAppended(picture: Buffer): Buffer {
  if (picture.toString("latin1", 1, 4) === "PNG") {
    const end = picture.indexOf(endOfPng);
    return end < 0 ? picture : picture.subarray(0, end + endOfPng.length);
  }
  if (!isJpeg(picture)) return picture;
  const end = picture.toString("latin1").search(startOfFilm);
  return end < 0 ? picture : picture.subarray(0, end);
}

/**
 * Phones also write into each photo where it was taken, and programs keep a small picture of what it was before
 * they have cut it. On a page everybody could read where the user lives. The rest of a JPEG stays as it is, byte by
 * byte.
 */
export function withoutUnseenParts(picture: Buffer): Buffer {
  const shown = withoutAppended(picture);
  if (!isJpeg(shown)) return shown;
  const plain = Buffer.from(shown);
  const head = plain.toString("latin1", 0, longestHead);
  for (const { 0: value, index } of head.matchAll(placeInXmp))
    plain.fill(" ", index, index + value.length);
  const exif = head.indexOf(exifMark);
  if (exif < 0) return plain;
  try {
    clearExif(plain.subarray(exif + exifMark.length));
  } catch {
    // What ends in the middle, other programs can't read either.
  }
  return plain;
}

function clearExif(tiff: Buffer): void {
  const isLittle = tiff.toString("latin1", 0, 2) === "II";
  const short = (at: number) => (isLittle ? tiff.readUInt16LE(at) : tiff.readUInt16BE(at));
  const long = (at: number) => (isLittle ? tiff.readUInt32LE(at) : tiff.readUInt32BE(at));
  const entriesAt = (list: number) =>
    Array.from({ length: short(list) }, (_, index) => list + 2 + 12 * index);
  const valueOf = (entries: number[], tag: number) => {
    const found = entries.find((entry) => short(entry) === tag);
    return found === undefined ? 0 : long(found + 8);
  };
  const first = entriesAt(long(4));
  const place = valueOf(first, placeTag);
  if (place > 0) {
    const entries = entriesAt(place);
    for (const entry of entries) {
      const size = (sizesOfTypes[short(entry + 2)] ?? 0) * long(entry + 4);
      if (size > 4) tiff.fill(0, long(entry + 8), long(entry + 8) + size);
    }
    // A list without entries.
    tiff.fill(0, place, place + 2 + 12 * entries.length);
  }
  const next = long(4) + 2 + 12 * first.length;
  if (long(next) === 0) return;
  const ofThumbnail = entriesAt(long(next));
  const start = valueOf(ofThumbnail, thumbnailTags.start);
  if (start > 0) tiff.fill(0, start, start + valueOf(ofThumbnail, thumbnailTags.length));
  tiff.fill(0, next, next + 4);
}
