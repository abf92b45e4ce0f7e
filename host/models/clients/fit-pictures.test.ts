/*
 * Runs small pictures through the transformParams of fitPictures and compares the pixels that
 * would be sent with those a user sees. draw and animate make pictures with sharp; chunk,
 * withGamma and animatePng put together PNG bytes by hand for a gamma entry and for animations.
 * Each row names what must not reach the model. The result is read without its alpha channel, so
 * colours hidden under transparency would show up.
 */
import { crc32 } from "node:zlib";
import { MockLanguageModelV4 } from "ai/test";
import sharp, { type Sharp } from "sharp";
import { expect, test } from "vitest";
import { fitPictures } from "./fit-pictures.ts";

const white = [255, 255, 255];
const black = [0, 0, 0];
const red = [200, 50, 50];

/** One pixel for each colour, side by side. */
const draw = (...colours: number[][]): Sharp =>
  sharp(Uint8Array.from(colours.flat()), {
    raw: { width: colours.length, height: 1, channels: colours[0]?.length === 4 ? 4 : 3 },
  });

/**
 * Three frames of one pixel, stacked in one column and cut apart by pageHeight. With loop 0 it
 * repeats for ever and the white frame, shown for 9000 of 9040 ms, is expected; with loop 1 it
 * plays once and rests on the last black one.
 */
const animate = (loop: number, delay: number[]): Sharp =>
  sharp(Uint8Array.from([black, white, black].flat()), {
    raw: { width: 1, height: 3, channels: 3, pageHeight: 1 },
  }).gif({ loop, delay });

/**
 * A PNG chunk is length, type, data and checksum. Numbers become four big-endian bytes and buffers
 * go in as they are, so two numbers make 8 bytes of data and 20 in all.
 */
function chunk(type: string, ...words: (number | Buffer)[]): Buffer {
  const parts = words.map((word) => {
    if (typeof word !== "number") return word;
    const bytes = Buffer.alloc(4);
    bytes.writeUInt32BE(word);
    return bytes;
  });
  const data = Buffer.concat(parts);
  const bytes = Buffer.concat([Buffer.alloc(4), Buffer.from(type), data, Buffer.alloc(4)]);
  bytes.writeUInt32BE(data.length);
  // The checksum covers type and data, but neither the length before them nor itself.
  bytes.writeUInt32BE(crc32(bytes.subarray(4, -4)), bytes.length - 4);
  return bytes;
}

/**
 * The signature takes 8 bytes and the IHDR chunk 25: 4 for length, 4 for type, 13 of data and 4
 * for the checksum.
 */
const endOfHeader = 33;

async function withGamma(picture: Sharp, gamma: number): Promise<Buffer> {
  const png = await picture.png().toBuffer();
  // PNG stores gamma times 100,000, so 0.0455 becomes 4550. A value of 240 then looks like 255 ×
  // (240/255)^(1/0.0455/2.2), about 139, on an sRGB screen.
  const words = chunk("gAMA", gamma * 100_000);
  return Buffer.concat([png.subarray(0, endOfHeader), words, png.subarray(endOfHeader)]);
}

/** The first is for programs that show no animations, or else the beginning. */
async function animatePng(
  first: Sharp,
  shown: Sharp,
  { isShownFirst = false, isDrawnOver = false } = {},
): Promise<Buffer> {
  const [still, frame] = await Promise.all([first, shown].map((each) => each.png().toBuffer()));
  // From behind the type of the pixel chunk to 8 bytes before the type IEND: 4 for the checksum of
  // the pixels and 4 for the length of IEND. This relies on all pixels being in a single IDAT
  // chunk.
  const pixels = frame!.subarray(frame!.indexOf("IDAT") + 4, frame!.indexOf("IEND") - 8);
  const end = still!.indexOf("IEND") - 4;
  const width = still!.readUInt32BE(16);
  // Sequence number, width, height, offsets, then a delay of 1/1 second as two 16-bit halves. The
  // last byte decides whether the frame replaces what is there (0) or is blended over it (1).
  // Placed before IDAT, the chunk makes the still picture a frame of the animation.
  const place = chunk("fcTL", 0, width, 1, 0, 0, 0x10001, Buffer.from([0, Number(isDrawnOver)]));
  return Buffer.concat([
    still!.subarray(0, endOfHeader),
    chunk("acTL", 1, 1),
    isShownFirst ? place : Buffer.alloc(0),
    still!.subarray(endOfHeader, end),
    place,
    chunk("fdAT", 1, pixels),
    still!.subarray(end),
  ]);
}

test.each([
  ["colours without their transparency", draw([0, 0, 0, 0], [0, 0, 0, 255]).png(), [white, black]],
  ["the transparent colour of a GIF", draw([0, 0, 0, 0], [0, 0, 0, 255]).gif(), [white, black]],
  ["a white logo on white", draw([255, 255, 255, 255], [0, 0, 0, 0]).png(), [white, black]],
  [
    "a black ground of thin black lines",
    draw([0, 0, 0, 255], ...Array.from({ length: 4999 }, () => [0, 0, 0, 0])).png(),
    [black, ...Array.from({ length: 4999 }, () => white)],
  ],
  ["a first picture that passes at once", animate(0, [20, 9000, 20]), [white]],
  ["a beginning that does not come again", animate(1, [20, 9000, 20]), [black]],
  [
    "a picture for programs without animations",
    { toBuffer: () => animatePng(draw(black), draw(white)) },
    [white],
  ],
  [
    "what an animation has replaced",
    {
      // The second frame replaces the first, so its transparent left pixel clears the black one
      // and shows as white.
      toBuffer: () =>
        animatePng(draw([0, 0, 0, 255], [0, 0, 0, 0]), draw([0, 0, 0, 0], [0, 0, 0, 255]), {
          isShownFirst: true,
        }),
    },
    [white, black],
  ],
  [
    "only what has changed in it",
    {
      // Here the frame is blended over the first, so its transparent left pixel lets the black one
      // stay.
      toBuffer: () =>
        animatePng(
          draw([0, 0, 0, 255], [255, 255, 255, 255]),
          draw([0, 0, 0, 0], [255, 255, 255, 255]),
          {
            isShownFirst: true,
            isDrawnOver: true,
          },
        ),
    },
    [black, white],
  ],
  ["colours without their profile", draw(red).withIccProfile("p3").png(), [red]],
  [
    "colours without their gamma",
    { toBuffer: () => withGamma(draw([240, 240, 240]), 0.0455) },
    [[139, 139, 139]],
  ],
])("a model gets what the user sees of a picture, and not %s", async (_, picture, seen) => {
  const data = await picture.toBuffer();
  // The type says PNG for the GIF rows as well; fitPictures finds out the real format from the
  // bytes.
  const part = { type: "file", mediaType: "image/png", data: { type: "data", data } } as const;
  const sent = await fitPictures().transformParams?.({
    type: "generate",
    params: { prompt: [{ role: "user", content: [part] }] },
    model: new MockLanguageModelV4(),
  });
  // A fitted picture is a base64 string. A buffer passed on unchanged would be printed as a list
  // of numbers and not match.
  const base64 = /"data":"([^"]+)"/.exec(JSON.stringify(sent))?.[1] ?? "";
  // As servers read it: the colours alone.
  const colours = sharp(Buffer.from(base64, "base64")).removeAlpha().raw();
  const values = [...(await colours.toBuffer())];
  // A precision of -1 allows differences below 5, which leaves room for rounding when colours are
  // converted.
  expect(values).toEqual(seen.flat().map((value) => expect.closeTo(value, -1)));
});
