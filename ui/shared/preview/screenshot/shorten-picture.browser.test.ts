/*
 * Checks that a PNG picture too long for the host comes back short enough, still decodes, and
 * keeps its width and height.
 */
import { expect, test } from "vitest";
import { maxScreenshotLength } from "#bridge/contracts/app.ts";
import { readAsDataUrl } from "#ui/shared/chat-stream/attachments.ts";
import { shortenPicture } from "./shorten-picture.ts";

test("a page full of photos has a picture that the host takes", async () => {
  const side = 1200;
  const canvas = new OffscreenCanvas(side, side);
  const context = canvas.getContext("2d")!;
  const photo = context.createImageData(side, side);
  // Random bytes hardly compress, which makes the PNG long enough. `getRandomValues` refuses more
  // than 65,536 bytes at once, so the 1200 × 1200 × 4 = 5,760,000 bytes are filled in 96 steps.
  for (let start = 0; start < photo.data.length; start += 60_000)
    crypto.getRandomValues(photo.data.subarray(start, start + 60_000));
  context.putImageData(photo, 0, 0);
  const type = "image/png";
  const file = new File([await canvas.convertToBlob({ type })], "page.png", { type });
  const sent = await readAsDataUrl(file);
  expect(sent.length).toBeGreaterThan(maxScreenshotLength);

  const image = new Image();
  image.src = await shortenPicture(sent);
  expect(image.src.length).toBeLessThan(maxScreenshotLength);
  await image.decode();
  expect([image.naturalWidth, image.naturalHeight]).toEqual([side, side]);
});
