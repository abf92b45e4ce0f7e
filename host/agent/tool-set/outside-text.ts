import { isRecord } from "#bridge/shared/json.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { stringifyToolOutput } from "./output.ts";

export const holdsOutsideText = (value: unknown): boolean =>
  stringifyToolOutput(value).includes("<outside-text ");

const isOneWord = (value: unknown) => /^[\w+./=-]*$/.test(String(value));

/**
 * The result of an MCP tool is a text, or a record with a list of parts. A server can write into any
 * member of them, so only the data of pictures and sounds stay as they are.
 */
export function markMcpResult(result: unknown, source: string): unknown {
  const mark = (value: unknown) => markOutsideText(stringifyToolOutput(value), source);
  if (!isRecord(result) || !Array.isArray(result.content)) return mark(result);
  const { content, structuredContent, isError } = result;
  const parts: unknown[] =
    structuredContent === undefined ? content : [...content, structuredContent];
  return {
    content: parts.map((part) => {
      const { type, text, data, mimeType } = isRecord(part) ? part : {};
      if ((type === "image" || type === "audio") && [data, mimeType].every(isOneWord))
        return { type, data, mimeType };
      return { type: "text", text: mark(type === "text" ? text : part) };
    }),
    isError: isError === true || undefined,
  };
}
