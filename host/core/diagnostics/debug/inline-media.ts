const longestKept = 200;
const mediaFields: Record<string, string> = { image: "image", file: "data" };

type Part = Record<string, unknown>;

/** Takes pictures and files out of the messages that a model was sent: they fill whole megabytes. */
export function stripInlineMedia(stored: unknown): unknown {
  if (!isRecord(stored) || !Array.isArray(stored.messages)) return stored;
  return { ...stored, messages: stored.messages.map(withoutMedia) };
}

function withoutMedia(message: unknown): unknown {
  if (!isRecord(message) || !Array.isArray(message.content)) return message;
  return { ...message, content: message.content.map(stripPart) };
}

function stripPart(part: unknown): unknown {
  const field = isRecord(part) && mediaFields[String(part.type)];
  if (!field || !isRecord(part)) return part;
  const media = part[field];
  if (typeof media !== "string" || media.length <= longestKept) return part;
  return { ...part, [field]: "[stripped]", _strippedByteLength: media.length };
}

const isRecord = (value: unknown): value is Part => typeof value === "object" && value !== null;
