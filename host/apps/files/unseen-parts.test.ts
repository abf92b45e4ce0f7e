/*
 * Plants hidden data in small pictures and checks that `withoutUnseenParts` removes it. The first
 * two tests also compare what people see, by pixels or by bytes, since that has to stay the same.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutUnseenParts } from "./unseen-parts.ts";

const takePhoto = () =>
  sharp({ create: { width: 8, height: 8, channels: 3, background: "teal" } })
    .withExif({
      IFD0: { Artist: "Ann Botha" },
      IFD3: { GPSLatitudeRef: "S", GPSLatitude: "33/1 55/1 2931/100", GPSDateStamp: "2026:05:04" },
    })
    .withXmp(
      '<x:xmpmeta xmlns:x="adobe:ns:meta/"><r exif:GPSLatitude="33,55.4885S" dc:title="Tea"/></x:xmpmeta>',
    )
    .jpeg()
    .toBuffer();

test("a photo keeps all but the place where it was taken", async () => {
  const photo = await takePhoto();
  const plain = withoutUnseenParts(photo);
  const latitude = [33, 1, 55, 1, 2931, 100];
  // The latitude is three fractions of two 32-bit numbers. Both byte orders are tried, so the test
  // needn't know which one sharp writes.
  const bytesOf = (isLittle: boolean) =>
    Buffer.concat(
      latitude.map((number) => {
        const bytes = Buffer.alloc(4);
        if (isLittle) bytes.writeUInt32LE(number);
        else bytes.writeUInt32BE(number);
        return bytes;
      }),
    );
  const holds = (bytes: Buffer) => ({
    place: [bytesOf(true), bytesOf(false), "33,55.4885S"].some((place) => bytes.includes(place)),
    day: bytes.includes("2026:05:04"),
    rest: bytes.includes("Ann Botha") && bytes.includes('dc:title="Tea"'),
  });
  expect(holds(photo)).toEqual({ place: true, day: true, rest: true });
  // The day goes too, as a value of the same GPS list.
  expect(holds(plain)).toEqual({ place: false, day: false, rest: true });
  const pixels = (bytes: Buffer) => sharp(bytes).raw().toBuffer();
  expect(await pixels(plain)).toEqual(await pixels(photo));
  // This leaves 14 bytes of TIFF data, too few for one entry of 12 behind the 8-byte header, so
  // reading throws and nothing is changed.
  const cut = photo.subarray(0, photo.indexOf("Exif") + 20);
  expect(withoutUnseenParts(cut)).toEqual(cut);
});

// A JPEG is cut only where a film starts, hence the `ftyp`; a PNG right after its IEND chunk.
test.each([
  ["jpeg", "\0\0\0\x18ftypmp42, with the talk around it"],
  ["png", "The rest of the screenshot"],
] as const)("a %s keeps nothing that a program has appended", async (format, appended) => {
  const blank = sharp({ create: { width: 8, height: 8, channels: 3, background: "teal" } });
  const picture = await blank.toFormat(format).toBuffer();
  const whole = Buffer.concat([picture, Buffer.from(appended)]);
  expect(withoutUnseenParts(whole).equals(picture)).toBe(true);
});

test("a photo keeps no small picture of what it was before it was cut", () => {
  // The empty list at 8 puts the offset of the next one at 10, which says 14. Two entries of 12
  // bytes from 16 on end at 40, or 0x28, where OLD begins.
  const exif = [
    "4d4d 002a 00000008",
    // An empty list, and the one of the small picture, which begins at 0x28.
    "0000 0000000e",
    "0002 0201 0004 00000001 00000028 0202 0004 00000001 00000003",
    Buffer.from("OLD").toString("hex"),
  ];
  const photo = Buffer.from(
    `ffd8 ffe1 0033 457869660000 ${exif.join("")} ffd9`.replaceAll(" ", ""),
    "hex",
  );
  expect(photo.includes("OLD")).toBe(true);
  expect(withoutUnseenParts(photo).includes("OLD")).toBe(false);
});
