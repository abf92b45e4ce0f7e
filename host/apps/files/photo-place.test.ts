/*
 * Takes a small JPEG that names its place in both EXIF and XMP, and checks that withoutPlace
 * clears both but leaves author, title and pixels.
 */
import sharp from "sharp";
import { expect, test } from "vitest";
import { withoutPlace } from "./photo-place.ts";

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
  const plain = withoutPlace(photo);
  // 33/1, 55/1 and 2931/100 as six numbers of four bytes: 33 degrees, 55 minutes, 29.31 seconds.
  const latitude = [33, 1, 55, 1, 2931, 100];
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
  // Without this, the next check could pass on a photo that never held a place.
  expect(holds(photo)).toEqual({ place: true, day: true, rest: true });
  // The day goes too, as it stands in the GPS list.
  expect(holds(plain)).toEqual({ place: false, day: false, rest: true });
  const pixels = (bytes: Buffer) => sharp(bytes).raw().toBuffer();
  expect(await pixels(plain)).toEqual(await pixels(photo));
  // After the six bytes of the mark, 14 remain, too few for the list of entries.
  const cut = photo.subarray(0, photo.indexOf("Exif") + 20);
  expect(withoutPlace(cut)).toEqual(cut);
});
