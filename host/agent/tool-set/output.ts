import { z } from "zod";

const headShare = 0.7;

const contentListSchema = z.looseObject({ content: z.array(z.unknown()) });
const textPartSchema = z.looseObject({ type: z.literal("text"), text: z.string() });

export function stringifyToolOutput(value: unknown): string {
  if (value === undefined || value === null) return "";
  return typeof value === "string" ? value : JSON.stringify(value, null, 2);
}

/** Cuts a text, or each text in a result with a content list, to `cap` characters and a marker. */
export function truncateToolOutput(result: unknown, cap: number, keepTail = true): unknown {
  if (typeof result === "string") return truncateText(result, cap, keepTail);
  const record = contentListSchema.safeParse(result).data;
  if (!record) return result;
  const content = record.content.map((part) => {
    const textPart = textPartSchema.safeParse(part).data;
    return textPart ? { ...textPart, text: truncateText(textPart.text, cap, keepTail) } : part;
  });
  return { ...record, content };
}

function truncateText(text: string, cap: number, keepTail: boolean): string {
  if (text.length <= cap) return text;
  const headLength = keepTail ? Math.floor(cap * headShare) : cap;
  const parts = [text.slice(0, headLength), `[… ${text.length - cap} chars omitted …]`];
  if (keepTail) parts.push(text.slice(headLength - cap));
  // Providers reject a request that holds half a surrogate pair.
  return parts.join("\n\n").toWellFormed();
}
