import { anyCase } from "#bridge/shared/any-case.ts";
import { parseJson } from "#bridge/shared/json.ts";
import {
  parseMessageAttachments,
  writtenPromptOf,
} from "#bridge/shared/response-tags/attachment-tags.ts";
import { parseMessageBlocks } from "#bridge/shared/response-tags/parser.ts";
import { parseSearchReplaceBlocks } from "#bridge/shared/response-tags/search-replace.ts";

/**
 * What people read of a stored message where it holds the text that was searched for: the message's
 * own words if they do, else what one of its cards shows.
 */
export function foundText(message: string, wanted: string): string {
  const written = writtenPromptOf(message);
  const blocks = parseMessageBlocks(written);
  const prose = blocks.filter(({ kind }) => kind === "markdown");
  const cards = blocks.filter((block) => block.kind !== "markdown");
  const texts = [
    ...prose.map(({ content }) => withoutMarks(content)),
    ...cards.flatMap(({ content }) => textsOfJson(content) ?? textsOfEdit(content) ?? content),
    ...cards.flatMap(({ attributes }) =>
      Object.values(attributes).filter((text) => text !== undefined),
    ),
    ...parseMessageAttachments(message).map(({ name }) => name),
  ].map((text) => text.replaceAll(/\s+/g, " ").trim());
  const needle = anyCase(wanted.trim());
  return texts.find((text) => anyCase(text).includes(needle)) ?? written;
}

/** Leaves single signs alone: they may belong to a name such as `max_size`. */
const withoutMarks = (markdown: string) =>
  markdown
    .replaceAll(/!?\[([^\][]*)\]\([^()]*\)/g, "$1")
    .replaceAll(/^ *\|.*$/gm, (row) => (/^[\s|:-]+$/.test(row) ? "" : row.replaceAll("|", " ")))
    .replaceAll(/^ {0,3}(?:#{1,6}|>|[-*+]|\d+[.)]) /gm, "")
    .replaceAll(/\*\*|__|~~|`+/g, "");

/** The new and the old lines, or undefined for a text that is no edit. */
function textsOfEdit(content: string): string[] | undefined {
  const edits = parseSearchReplaceBlocks(content);
  return edits.length > 0 ? edits.flatMap(({ search, replace }) => [replace, search]) : undefined;
}

/** All texts in a JSON value, or undefined for a text that is no JSON. */
function textsOfJson(json: string): string[] | undefined {
  const value = parseJson(json);
  if (typeof value !== "object" || value === null) return undefined;
  return Object.values(value).flatMap((one: unknown) =>
    typeof one === "string" ? one : (textsOfJson(JSON.stringify(one) ?? "") ?? []),
  );
}
