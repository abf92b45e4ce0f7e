/**
 * Counts words and collects headings from raw Markdown line by line, without parsing it, so a "# "
 * line inside a code block counts as a heading too.
 */
const wordsPerMinute = 200;

export function markdownStats(text: string): { words: number; readTimeMin: number } {
  const words = text.match(/\S+/g)?.length ?? 0;
  // Rounded up and at least 1: 0 and 200 words give 1 minute, 201 give 2.
  return { words, readTimeMin: Math.max(1, Math.ceil(words / wordsPerMinute)) };
}

export interface OutlineEntry {
  text: string;
  level: number;
}

/** The headings of the first four levels that are written with "#". */
export function markdownOutline(text: string): OutlineEntry[] {
  return text.split(/\r?\n/).flatMap((line) => {
    // A fifth "#" fails the match, because white space has to follow the signs. No match leaves
    // both names undefined.
    const [, signs, title] = /^(#{1,4})\s(.+)$/.exec(line) ?? [];
    if (!signs || !title) return [];
    return { text: title.replaceAll(/[#*`_~]/g, "").trim(), level: signs.length };
  });
}
