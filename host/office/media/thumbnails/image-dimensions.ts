/*
 * Finds an image's width and height in its first bytes and refuses sizes that would cost too much
 * to decode. Each reader knows one format and answers undefined for any other, or for a header
 * that is cut short, so they can be tried in turn. The first answer is then held against the
 * limits.
 */
import { MediaThumbnailError } from "./error.ts";

const maxImageArea = 20_000_000;
/** JPEGs are decoded at a fraction of their size, so those of a camera cost little. */
export const maxJpegArea = 64_000_000;
const maxImageSide = 10_000;
const maxHeaderBytes = 4 * 1024 * 1024;

interface Dimensions {
  width: number;
  height: number;
}

type HeaderReader = (header: Buffer) => Dimensions | undefined;

const hasText = (bytes: Buffer, offset: number, text: string) =>
  bytes.toString("latin1", offset, offset + text.length) === text;

/**
 * Latin-1 maps each byte to one character, so bytes above 0x7f can be compared as text too.
 */
export const hasPngSignature = (bytes: Buffer) => hasText(bytes, 0, "\x89PNG\r\n\x1a\n");

/** Reads the size from the header alone, so that a huge image is refused before it is decoded. */
export function sniffImageDimensions(image: Buffer): Dimensions {
  const header = image.subarray(0, maxHeaderBytes);
  const jpeg = readJpeg(header);
  const size = jpeg ?? readPng(header) ?? readGif(header) ?? readWebp(header);
  if (!size) throw new MediaThumbnailError(415, "Unsupported or corrupt image");
  const area = size.width * size.height;
  const maxArea = jpeg ? maxJpegArea : maxImageArea;
  // A PNG of 5000 by 5000 has 25 million pixels and is refused, while a JPEG of that size passes.
  // The limit for a side stops an image of 10,001 by 1, whose area is tiny.
  if (area === 0 || area > maxArea || Math.max(size.width, size.height) > maxImageSide)
    throw new MediaThumbnailError(413, "Image dimensions are too large");
  return size;
}

export const readPng: HeaderReader = (header) =>
  header.length >= 24 && hasPngSignature(header) && hasText(header, 12, "IHDR")
    ? { width: header.readUInt32BE(16), height: header.readUInt32BE(20) }
    : undefined;

const readGif: HeaderReader = (header) =>
  header.length >= 10 && (hasText(header, 0, "GIF87a") || hasText(header, 0, "GIF89a"))
    ? { width: header.readUInt16LE(6), height: header.readUInt16LE(8) }
    : undefined;

/**
 * C4, C8 and CC are left out: they lie in the same range but start no frame.
 */
const jpegFrameMarkers = new Set([
  0xc0, 0xc1, 0xc2, 0xc3, 0xc5, 0xc6, 0xc7, 0xc9, 0xca, 0xcb, 0xcd, 0xce, 0xcf,
]);
const jpegStartOfScan = 0xda;
const hasNoLength = (marker: number) => marker === 0x01 || (marker >= 0xd0 && marker <= 0xd9);

/** Walks the segments up to the frame header. */
const readJpeg: HeaderReader = (header) => {
  if (!hasText(header, 0, "\xff\xd8")) return undefined;
  let at = 2;
  while ((at = header.indexOf(0xff, at)) !== -1) {
    // A marker may follow several 0xff fill bytes.
    while (header[at] === 0xff) at++;
    // The marker and its two length bytes must still be there to read.
    if (at + 3 > header.length) break;
    const marker = header.readUInt8(at++);
    if (hasNoLength(marker)) continue;
    const length = header.readUInt16BE(at);
    // The length includes its own two bytes, so less than 2 is corrupt. After the start of scan
    // comes compressed data, where a search for markers would mislead.
    if (length < 2 || at + length > header.length || marker === jpegStartOfScan) break;
    if (jpegFrameMarkers.has(marker)) {
      if (length < 7) break;
      // After the length (2 bytes) and the precision (1 byte) come the height and then the width,
      // which is why a frame needs at least 7 bytes.
      return { width: header.readUInt16BE(at + 5), height: header.readUInt16BE(at + 3) };
    }
    at += length;
  }
  return undefined;
};

const low14Bits = (value: number) => value & 0x3fff;

const readWebp: HeaderReader = (header) => {
  if (header.length < 30 || !hasText(header, 0, "RIFF") || !hasText(header, 8, "WEBP"))
    return undefined;
  // The extended format stores each side less one, in three bytes: 700 stands for 701.
  if (hasText(header, 12, "VP8X"))
    return { width: 1 + header.readUIntLE(24, 3), height: 1 + header.readUIntLE(27, 3) };
  if (hasText(header, 12, "VP8 ") && hasText(header, 23, "\x9d\x01\x2a")) {
    // The upper two bits of each number are a scaling hint, not part of the size.
    return {
      width: low14Bits(header.readUInt16LE(26)),
      height: low14Bits(header.readUInt16LE(28)),
    };
  }
  if (hasText(header, 12, "VP8L") && header[20] === 0x2f) {
    const bits = header.readUInt32LE(21);
    // Both sides share one number, 14 bits each and less one, with the width in the lowest bits.
    return { width: 1 + low14Bits(bits), height: 1 + low14Bits(bits >>> 14) };
  }
  return undefined;
};
