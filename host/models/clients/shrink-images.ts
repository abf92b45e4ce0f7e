import type {
  LanguageModelV4FilePart,
  LanguageModelV4Middleware,
  LanguageModelV4Prompt,
} from "@ai-sdk/provider";

// What the strictest providers take: five megabytes of base64, and 8000 pixels a side.
const maxBytes = 3_700_000;
const maxSide = 8000;
/** Models see no more than this of a picture. */
const usefulArea = 4_000_000;

type Bytes = string | Uint8Array;

/** Makes pictures smaller that a provider would refuse for their size. */
export function shrinkLargeImages(): LanguageModelV4Middleware {
  // Each step of a turn sends its pictures again, and they have to stay the same.
  const shrunk = new Map<Bytes, Promise<Bytes>>();
  const fit = async (part: LanguageModelV4FilePart): Promise<LanguageModelV4FilePart> => {
    if (!part.mediaType.startsWith("image") || part.data.type !== "data") return part;
    const { data } = part.data;
    // One that cannot be read is the provider's to refuse.
    if (!shrunk.has(data))
      shrunk.set(
        data,
        shrink(data).catch(() => data),
      );
    const fitting = await shrunk.get(data)!;
    return fitting === data
      ? part
      : { ...part, mediaType: "image/jpeg", data: { type: "data", data: fitting } };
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

async function shrink(data: Bytes): Promise<Bytes> {
  const bytes = typeof data === "string" ? Buffer.from(data, "base64") : data;
  const { default: sharp } = await import("sharp");
  const image = sharp(bytes, { autoOrient: true });
  const { width, height } = (await image.metadata()).autoOrient;
  const side = Math.max(width, height);
  if (bytes.length <= maxBytes && side <= maxSide) return data;
  const scale = Math.min(1, maxSide / side, Math.sqrt(usefulArea / (width * height)));
  const small = image
    .resize({ width: Math.max(1, Math.floor(width * scale)) })
    .flatten({ background: "white" })
    .jpeg();
  return (await small.toBuffer()).toString("base64");
}
