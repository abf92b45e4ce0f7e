import type {
  LanguageModelV4FilePart,
  LanguageModelV4Middleware,
  LanguageModelV4Prompt,
} from "@ai-sdk/provider";
import { withoutAppended } from "#host/apps/files/unseen-parts.ts";
import { drawAsShown } from "./shown-picture.ts";

// What the strictest providers take: five megabytes of base64, and 8000 pixels a side.
const maxBytes = 3_700_000;
const maxSide = 8000;
/** Models see no more than this of a picture. */
const usefulArea = 4_000_000;

type Bytes = string | Uint8Array;

interface Picture {
  mediaType: string;
  data: Bytes;
}

/** As `sharp` names them. */
const acceptedFormats = new Set(["jpeg", "png", "gif", "webp"]);

/**
 * Makes pictures smaller that a provider would refuse for their size, names their real format, and leaves
 * out what nobody sees in a photo: where it was taken, when, and by whom.
 */
export function fitPictures(): LanguageModelV4Middleware {
  // Each step of a turn sends its pictures again, and they have to stay the same.
  const fitted = new Map<Bytes, Promise<Picture | undefined>>();
  const fit = async (part: LanguageModelV4FilePart): Promise<LanguageModelV4FilePart> => {
    if (!part.mediaType.startsWith("image") || part.data.type !== "data") return part;
    const { data } = part.data;
    // One that cannot be read is the provider's to refuse.
    if (!fitted.has(data))
      fitted.set(
        data,
        fitPicture(data).catch(() => undefined),
      );
    const picture = await fitted.get(data);
    return picture
      ? { ...part, mediaType: picture.mediaType, data: { type: "data", data: picture.data } }
      : part;
  };
  return {
    specificationVersion: "v4",
    transformParams: async ({ params }) => ({
      ...params,
      prompt: await Promise.all(params.prompt.map((message) => fitMessage(message, fit))),
    }),
  };
}

async function fitMessage(
  message: LanguageModelV4Prompt[number],
  fit: (part: LanguageModelV4FilePart) => Promise<LanguageModelV4FilePart>,
) {
  if (message.role !== "user") return message;
  const content = message.content.map(async (part) => (part.type === "file" ? fit(part) : part));
  return { ...message, content: await Promise.all(content) };
}

async function fitPicture(data: Bytes): Promise<Picture> {
  const bytes = withoutAppended(
    typeof data === "string" ? Buffer.from(data, "base64") : Buffer.from(data),
  );
  const { default: sharp } = await import("sharp");
  const shown = await drawAsShown(bytes);
  const image = shown ?? sharp(bytes, { autoOrient: true });
  const { format, autoOrient, exif, xmp, iptc } = await sharp(bytes).metadata();
  const { width, height } = autoOrient;
  const side = Math.max(width, height);
  // The type so far comes from the name of a file, and many a "photo.png" is a JPEG.
  if (bytes.length <= maxBytes && side <= maxSide && acceptedFormats.has(format)) {
    const isPlain = !shown && !exif && !xmp && !iptc;
    // A GIF would take the transparent colour of its palette again.
    const type = isPlain || format !== "gif" ? format : "png";
    const plain = isPlain
      ? bytes
      : await image
          .clone()
          .toFormat(type, { quality: 90, palette: false, compressionLevel: 3 })
          .toBuffer();
    if (plain.length <= maxBytes)
      return { mediaType: `image/${type}`, data: plain.toString("base64") };
  }
  const scale = Math.min(1, maxSide / side, Math.sqrt(usefulArea / (width * height)));
  const small = image.resize({ width: Math.max(1, Math.floor(width * scale)) }).jpeg();
  return { mediaType: "image/jpeg", data: (await small.toBuffer()).toString("base64") };
}
