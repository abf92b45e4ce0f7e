import { isRecord } from "#bridge/shared/json.ts";
import { markOutsideText } from "#bridge/shared/outside-text.ts";
import { stringifyToolOutput } from "./output.ts";

export const holdsOutsideText = (value: unknown): boolean =>
  stringifyToolOutput(value).includes("<outside-text ");

const readingTools = /^(?:read_file|read_office_file|grep|git_show_file|execute_\w+)$/;
/** A web page, or a file of a kind that people send each other. An app's code is the user's own, as is its guide. */
const othersHaveWritten =
  /https?:\/\/(?!localhost|127\.)|(?<!readme|requirements)\.(?:(?:doc|xls|ppt)[xm]?|pdf|csv|tsv|txt|md|rtf|eml|msg|od[pst])\b/i;

/**
 * Whether a call may show the model what somebody else has written, though no mark tells so. In a chat project each
 * file may be a letter, also an invitation or a page.
 */
export const mayReadOthers = (tool: unknown, input: string, isChatProject: boolean): boolean =>
  readingTools.test(String(tool)) && (isChatProject || othersHaveWritten.test(input));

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
