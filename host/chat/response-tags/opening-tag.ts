import { quoteOfText } from "#bridge/shared/quotes.ts";
import { decodeXmlAttribute, escapeRegExp } from "#bridge/shared/escaping.ts";

/** An opening tag as a model has written it. */
export interface OpeningTag {
  /** In lower case, without the prefix. */
  kind: string;
  attributes: Record<string, string>;
  closesItself: boolean;
  end: number;
}

const tagName = /<velkrin-studio-([a-z-]*[a-z])(?=[\s/>])/iy;
const attributeName = /[\s,;]*([\w-]+)\s*(=?)\s*/y;
const tagEnd = /[\s,;]*(\/?)\s*>/y;
/** Some models write the tag as it stands in JSON, or with the quotes of a text in some language. */
const openingQuote = new RegExp(`\\\\?["']|${quoteOfText.source}`, "y");
/** What stands behind a quote that closes a value; any other quote is part of the value. */
const afterValue = new RegExp(
  String.raw`\s*(?:\/?\s*>|[\w-]+\s*=\s*(?:${openingQuote.source}))|\s+[\w-]+\s*=`,
  "y",
);
/** For a value that begins with a quote of a text: some models end it with the usual one. */
const closingQuote = new RegExp(`"|${quoteOfText.source}`, "g");
const bareValue = /[^\s"'>]*[^\s"'>/]/y;
const markupInValue = /<[/a-z][^>]*$/i;

/**
 * Reads the tag that begins at `start`. Models use either quote or none, and write quotes and
 * brackets into values. Undefined: more text is needed, or this is no tag.
 */
export function readOpeningTag(
  text: string,
  start: number,
  isWhole: boolean,
): OpeningTag | undefined {
  const name = matchAt(tagName, text, start);
  if (!name) return undefined;
  const attributes: Record<string, string> = {};
  let at = start + name[0].length;
  for (;;) {
    const ending = matchAt(tagEnd, text, at);
    if (ending) {
      const end = at + ending[0].length;
      return { kind: name[1]!.toLowerCase(), attributes, closesItself: ending[1] === "/", end };
    }
    const attribute = matchAt(attributeName, text, at);
    if (!attribute) return undefined;
    at += attribute[0].length;
    if (!attribute[2]) continue;
    const value = readValue(text, at, isWhole);
    if (!value) return undefined;
    const key = attribute[1]!.toLowerCase();
    // The earlier answers that a model is shown have their signs escaped, and it does the same.
    attributes[key] ||= decodeXmlAttribute(value.text);
    at = value.end;
  }
}

interface Value {
  text: string;
  end: number;
}

function readValue(text: string, at: number, isWhole: boolean): Value | undefined {
  const opening = matchAt(openingQuote, text, at)?.[0];
  if (opening === undefined) {
    const bare = matchAt(bareValue, text, at)?.[0];
    return bare === undefined ? undefined : { text: bare, end: at + bare.length };
  }
  const quote = /["']/.test(opening) ? new RegExp(escapeRegExp(opening), "g") : closingQuote;
  const start = at + opening.length;
  const valueAt = (end: number) => ({ text: text.slice(start, end), end: end + opening.length });
  const newline = text.indexOf("\n", at);
  const line = text.slice(start, newline < 0 ? text.length : newline);
  // A forgotten quote must not take the file along.
  const forgotten = newline >= 0 && line.search(quote) < 0 && /(?<!\s)\s*\/?>\s*$/.exec(line);
  if (forgotten) return { text: line.slice(0, forgotten.index), end: start + forgotten.index };

  let inMarkup: Value | undefined;
  quote.lastIndex = start;
  for (const { index: end } of text.matchAll(quote)) {
    if (inMarkup && newline >= 0 && end > newline) break;
    if (!matchAt(afterValue, text, end + opening.length)) continue;
    const value = valueAt(end);
    if (!markupInValue.test(value.text)) return value;
    // The quote probably ends an attribute inside the value, unless the line has no better one.
    inMarkup ??= value;
  }
  return newline >= 0 || isWhole ? inMarkup : undefined;
}

function matchAt(pattern: RegExp, text: string, at: number): RegExpExecArray | null {
  pattern.lastIndex = at;
  return pattern.exec(text);
}
