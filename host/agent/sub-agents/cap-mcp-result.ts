import { z } from "zod";
import { isRecord, parseJson } from "#bridge/shared/json.ts";
import { deepEqual } from "#bridge/shared/state/transition.ts";
import { truncateToolOutput } from "../tool-set/output.ts";

const partSchema = z.looseObject({ type: z.string() });
const resultSchema = z.looseObject({
  content: z.array(partSchema),
  structuredContent: z.unknown().optional(),
});

/**
 * The model reads a result as JSON, so the cap must also hold for what is not a text part: servers
 * send files as base64. Most repeat their whole text as `structuredContent`, which the user would pay twice.
 */
export function capMcpResult(result: unknown, cap: number): unknown {
  const parsed = resultSchema.safeParse(result).data;
  if (!parsed) return truncateToolOutput(result, cap, false);

  const fits = (value: unknown) => JSON.stringify(value ?? null).length <= cap;
  const { structuredContent, ...capped } = parsed;
  capped.content = parsed.content.map((part) => {
    if (part.type === "text" || fits(part)) return part;
    return textPart("data" in part ? `[… ${part.type} omitted …]` : JSON.stringify(part));
  });
  if (isRepeated(structuredContent, parsed.content)) return truncateToolOutput(capped, cap, false);
  if (fits(structuredContent)) capped.structuredContent = structuredContent;
  else if (capped.content.length === 0)
    capped.content = [textPart(JSON.stringify(structuredContent))];
  return truncateToolOutput(capped, cap, false);
}

/** As it is, or without the name of its only member. */
function isRepeated(structured: unknown, content: z.infer<typeof partSchema>[]): boolean {
  if (!isRecord(structured)) return false;
  const members = Object.values(structured);
  const forms = members.length === 1 ? [structured, members[0]] : [structured];
  return content.some(({ text }) => {
    const read = typeof text === "string" ? [text, parseJson(text)] : [];
    return read.some((value) => forms.some((form) => deepEqual(value, form)));
  });
}

const textPart = (text: string) => ({ type: "text", text });
