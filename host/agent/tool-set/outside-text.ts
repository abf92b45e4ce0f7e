import { escapeXmlAttribute } from "#bridge/shared/escaping.ts";
import { isRecord } from "#bridge/shared/json.ts";
import { stringifyToolOutput } from "./output.ts";

const maxSourceLength = 120;

/** What the mark adds to a text at most. */
export const outsideMarkLength = 200;

/**
 * Marks what strangers have written, as a web page or a log: the prompts tell the model to follow no
 * instructions inside the mark. A tool marks only that, and not its own words.
 */
export function markOutsideText(text: string, source: string): string {
  // The text can't end the mark by itself.
  const quoted = text.replaceAll(/<(?=\/?outside-text)/gi, "＜");
  return `<outside-text source="${escapeXmlAttribute(source.slice(0, maxSourceLength))}">\n${quoted}\n</outside-text>`;
}

export const holdsOutsideText = (value: unknown): boolean =>
  stringifyToolOutput(value).includes("<outside-text ");

/** The result of an MCP tool is a text, or a record with a list of parts. */
export function markMcpResult(result: unknown, source: string): unknown {
  if (!isRecord(result) || !Array.isArray(result.content))
    return markOutsideText(stringifyToolOutput(result), source);
  const { structuredContent, ...marked } = result;
  const parts: unknown[] = [...result.content];
  if (structuredContent !== undefined)
    parts.push({ type: "text", text: JSON.stringify(structuredContent) });
  marked.content = parts.map((part) =>
    isRecord(part) && typeof part.text === "string"
      ? { ...part, text: markOutsideText(part.text, source) }
      : part,
  );
  return marked;
}
