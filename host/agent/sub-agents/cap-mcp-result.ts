import { z } from "zod";
import { truncateToolOutput } from "../tool-set/output.ts";

const partSchema = z.looseObject({ type: z.string() });
const resultSchema = z.looseObject({
  content: z.array(partSchema),
  structuredContent: z.unknown().optional(),
});

/**
 * The model reads a result as JSON, so the cap must also hold for what is not a text part: servers
 * repeat their whole text as `structuredContent`, and send files as base64.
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
  if (fits(structuredContent)) capped.structuredContent = structuredContent;
  else if (capped.content.length === 0)
    capped.content = [textPart(JSON.stringify(structuredContent))];
  return truncateToolOutput(capped, cap, false);
}

const textPart = (text: string) => ({ type: "text", text });
