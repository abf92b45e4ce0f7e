const tag = /<[^<>]*>/g;
/** Of an element that can hold words. */
const opening = /<(?!(?:embed|img|input|link|meta|source)\s)([a-z][\w-]*)(\s[^<>]*)>/gi;
const quoted = /"[^"]*"|'[^']*'/g;
/**
 * A letter or a box without a size, and what stands far beside the page. What is only transparent mostly appears as soon
 * as somebody scrolls there.
 */
const unseenLooks = [
  "display\\s*:\\s*none",
  "(?:font-size|max-height)\\s*:\\s*0(?![.\\d])",
  "font-size\\s*:\\s*1px",
  "(?:left|text-indent)\\s*:\\s*-\\d{3}",
].join("|");
const unseenStyle = new RegExp(
  `\\sstyle\\s*=\\s*(["'])(?:(?!\\1).)*(?<![\\w-])(?:${unseenLooks})`,
  "is",
);

/** A page may have been cut inside of any. */
const unread = /<!--.*?(?:-->|$)|<(script|style)\b.*?(?:<\/\1\s*>|$)/gis;
/** Each has the rest of the page searched. */
const mostWithoutEnd = 20;

/** The words of a page, without its markup. */
export const wordsOfPage = (markup: string): string =>
  markHidden(markup.replace(unread, " "))
    // A price or a date that is struck out counts no more.
    .replace(/<\/?(?:del|s|strike)(?:\s[^<>]*)?>/gi, " ~~ ")
    .replace(tag, " ")
    .replace(/\s+/g, " ")
    .trim();

/** Last year's prices may still stand in a page, where its visitors see none of them. Others are there for a click. */
function markHidden(markup: string): string {
  let marked = "";
  let at = 0;
  let withoutEnd = 0;
  for (const match of markup.matchAll(opening)) {
    const { 0: whole, 1: name = "", 2: attributes = "", index } = match;
    const isHidden =
      /\shidden(?![\w-])/i.test(attributes.replaceAll(quoted, "")) || unseenStyle.test(attributes);
    if (!isHidden || index < at) continue;
    const end = findEnd(markup, index + whole.length, name);
    if (end === undefined && ++withoutEnd === mostWithoutEnd) break;
    if (end === undefined) continue;
    marked += `${markup.slice(at, index)} [hidden at first: ${markup.slice(index, end)}] `;
    at = end;
  }
  return marked + markup.slice(at);
}

/** Undefined where the element has no end tag of its own. */
function findEnd(markup: string, from: number, name: string): number | undefined {
  const tags = new RegExp(`<(/?)${name}(?![\\w-])[^<>]*>`, "gi");
  tags.lastIndex = from;
  let depth = 1;
  for (let found = tags.exec(markup); found; found = tags.exec(markup)) {
    depth += found[1] ? -1 : 1;
    if (depth === 0) return found.index;
  }
  return undefined;
}
