import type { Sharp } from "sharp";
import { readStill } from "./animated-png.ts";

/**
 * What a person sees of a picture that servers of models read in another way: they take its colours without the
 * transparency, the profile and the gamma, and of an animation the first picture. An invoice could name one
 * account to the user and another one to the model. Undefined for all other pictures.
 */
export async function drawAsShown(bytes: Buffer): Promise<Sharp | undefined> {
  const { default: sharp } = await import("sharp");
  const still = bytes.toString("latin1", 1, 4) === "PNG" ? readStill(bytes) : undefined;
  if (still) return (await drawAsShown(still)) ?? sharp(still);
  const { delay = [], loop, hasAlpha, icc } = await sharp(bytes).metadata();
  // The one that stays longest, or at which the animation ends.
  const longest = loop === 0 ? delay.indexOf(Math.max(...delay)) : delay.length - 1;
  const page = Math.max(0, longest);
  const gamma = readGamma(bytes);
  const alpha = hasAlpha && (await sharp(bytes, { page }).extractChannel("alpha").raw().toBuffer());
  const isTransparent = alpha && !alpha.equals(Buffer.alloc(alpha.length, 255));
  const image = sharp(bytes, { autoOrient: true, page });
  if (isTransparent) image.flatten({ background: await findGround(image) });
  else if (page === 0 && !icc && gamma === undefined) return undefined;
  if (gamma === undefined) return image;

  const { data, info } = await image.raw().toBuffer({ resolveWithObject: true });
  const toScreen = (value: number) => Math.round(255 * (value / 255) ** (1 / (2.2 * gamma)));
  return sharp(data.map(toScreen), { raw: info });
}

/** On white, as in our windows, unless that would leave nothing to see, as of a white logo. */
async function findGround(image: Sharp): Promise<string> {
  const onWhite = image.clone().flatten({ background: "white" }).greyscale();
  return (await onWhite.raw().toBuffer()).every((value) => value > 230) ? "black" : "white";
}

/** Of a PNG with another one than screens have. What else describes its colours counts more. */
function readGamma(bytes: Buffer): number | undefined {
  const head = bytes.subarray(0, Math.max(0, bytes.indexOf("IDAT")));
  const at = head.indexOf("gAMA");
  if (at < 0 || at + 8 > head.length || head.includes("sRGB") || head.includes("iCCP"))
    return undefined;
  const gamma = head.readUInt32BE(at + 4) / 100_000;
  return gamma > 0 && Math.abs(gamma * 2.2 - 1) > 0.05 ? gamma : undefined;
}
