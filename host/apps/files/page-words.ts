const tag = /<[^<>]*>/g;
/** Of an element that can hold words. */
const opening = /<(?!(?:embed|img|input|link|meta|source)\s)([a-z][\w-]*)(\s[^<>]*)>/gi;
const quoted = /"[^"]*"|'[^']*'/g;
const styleWith = (looks: string) =>
  new RegExp(`\\sstyle\\s*=\\s*(["'])(?:(?!\\1).)*(?<![\\w-])(?:${looks})`, "is");
/**
 * A box without a size, and what stands far beside the page. What is only transparent mostly appears as soon as somebody
 * scrolls there.
 */
const unseenBox = styleWith(
  "display\\s*:\\s*none|max-height\\s*:\\s*0(?![.\\d])|(?:left|text-indent)\\s*:\\s*-\\d{3}",
);
const noSize = "font-size\\s*:\\s*(?:0(?![.\\d])|1px)";
const unseenLetters = styleWith(noSize);
/** Most mails set their columns without a gap by letters without a size, and give each text its own. */
const seenLetters = new RegExp(`(?!${noSize})font-size\\s*:`, "i");

/** A page may have been cut inside of any. */
const unread = /<!--.*?(?:-->|$)|<(script|style)\b.*?(?:<\/\1\s*>|$)/gis;
/** So often may all of a page be searched for the ends of its elements. */
const mostSearches = 20;

/** The words of a page, without its markup. */
export const wordsOfPage = (markup: string): string =>
  textOfPage(markup).replace(/\s+/g, " ").trim();

/** The same with all white space, as it stands between the tags. */
export const textOfPage = (markup: string): string =>
  markHidden(markup.replace(unread, " "))
    // A price or a date that is struck out counts no more.
    .replace(/<\/?(?:del|s|strike)(?:\s[^<>]*)?>/gi, " ~~ ")
    .replace(tag, " ");

/** Last year's prices may still stand in a page, where its visitors see none of them. Others are there for a click. */
function markHidden(markup: string): string {
  let marked = "";
  let at = 0;
  let searched = 0;
  for (const match of markup.matchAll(opening)) {
    const { 0: whole, 1: name = "", 2: attributes = "", index } = match;
    if (index < at) continue;
    const isBox =
      /\shidden(?![\w-])/i.test(attributes.replaceAll(quoted, "")) || unseenBox.test(attributes);
    if (!isBox && !unseenLetters.test(attributes)) continue;
    const start = index + whole.length;
    const end = findEnd(markup, start, name);
    searched += (end ?? markup.length) - start;
    if (searched > mostSearches * markup.length) break;
    const inside = markup.slice(start, end ?? start);
    if (!inside.replace(tag, "").trim() || (!isBox && seenLetters.test(inside))) continue;
    marked += `${markup.slice(at, index)} [hidden at first: ${inside}] `;
    at = end ?? start;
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
