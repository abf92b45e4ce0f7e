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

const animate = (loop: number, delay: number[]): Sharp =>
  sharp(Uint8Array.from([black, white, black].flat()), {
    raw: { width: 1, height: 3, channels: 3, pageHeight: 1 },
  }).gif({ loop, delay });

async function withGamma(picture: Sharp, gamma: number): Promise<Buffer> {
  const png = await picture.png().toBuffer();
  const chunk = Buffer.from("    gAMA        ");
  chunk.writeUInt32BE(4);
  chunk.writeUInt32BE(gamma * 100_000, 8);
  chunk.writeUInt32BE(crc32(chunk.subarray(4, 12)), 12);
  const endOfHeader = 33;
  return Buffer.concat([png.subarray(0, endOfHeader), chunk, png.subarray(endOfHeader)]);
}

test.each([
  ["colours without their transparency", draw([0, 0, 0, 0], [0, 0, 0, 255]).png(), [white, black]],
  ["the transparent colour of a GIF", draw([0, 0, 0, 0], [0, 0, 0, 255]).gif(), [white, black]],
  ["a white logo on white", draw([255, 255, 255, 255], [0, 0, 0, 0]).png(), [white, black]],
  ["a first picture that passes at once", animate(0, [20, 9000, 20]), [white]],
  ["a beginning that does not come again", animate(1, [20, 9000, 20]), [black]],
  ["colours without their profile", draw(red).withIccProfile("p3").png(), [red]],
  [
    "colours without their gamma",
    { toBuffer: () => withGamma(draw([240, 240, 240]), 0.0455) },
    [[139, 139, 139]],
  ],
])("a model gets what the user sees of a picture, and not %s", async (_, picture, seen) => {
  const data = await picture.toBuffer();
  const part = { type: "file", mediaType: "image/png", data: { type: "data", data } } as const;
  const sent = await fitPictures().transformParams?.({
    type: "generate",
    params: { prompt: [{ role: "user", content: [part] }] },
    model: new MockLanguageModelV4(),
  });
  const base64 = /"data":"([^"]+)"/.exec(JSON.stringify(sent))?.[1] ?? "";
  // As servers read it: the colours alone.
  const colours = sharp(Buffer.from(base64, "base64")).removeAlpha().raw();
  const values = [...(await colours.toBuffer())];
  expect(values).toEqual(seen.flat().map((value) => expect.closeTo(value, -1)));
});
