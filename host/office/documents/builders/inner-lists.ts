interface OpenItem {
  /** Where its sign and its text stand in the given line. */
  sign: number;
  text: number;
  /** How much further right they stand now. */
  by: number;
}

/**
 * Below "1. ", Markdown wants an inner list three blanks further right. Models often write two, also when they were
 * shown more, and then all items would be of one list.
 */
export function withInnerLists(lines: string[]): string[] {
  let items: OpenItem[] = [];
  let fence = 0;
  let isCode = false;
  return lines.flatMap((line, at) => {
    const room = line.search(/\S/);
    if (room < 0) return line;
    const isFence = /^\s*(?:```|~~~)/.test(line);
    if (isCode) {
      isCode = !isFence;
      return " ".repeat(fence) + line;
    }
    const sign = /^\s*(?:[-*+]|\d{1,9}[.)])\s+(?=\S)/.exec(line)?.[0];
    if (sign) {
      const last = items.at(-1);
      // The signs of "9." and "10." may stand one blank apart.
      items = items.filter((item) => item.sign + 2 <= room);
      const outer = items.at(-1);
      const by = outer ? Math.max(outer.by, outer.text + outer.by - room) : 0;
      items.push({ sign: room, text: sign.length, by });
      // Right below a text, Markdown wants a list to begin with 1.
      const isBegun = !outer || outer !== last || !/^\s*(?!1\D)\d/.test(sign);
      return [...(isBegun ? [] : [""]), " ".repeat(by) + line];
    }
    const isAfterGap = !lines[at - 1]?.trim();
    // Models often leave out the empty line between a list and what follows, which Markdown would add to the last item.
    const isEnd = !isAfterGap && !lines[at - 1]?.endsWith("\\");
    const lacksGap = isEnd && room <= (items.at(-1)?.sign ?? -1);
    // After an empty line, only what stands below the text of an item goes on with it.
    if (isAfterGap || lacksGap) items = items.filter((item) => item.text <= room);
    const by = items.findLast((item) => item.text <= room)?.by ?? 0;
    [isCode, fence] = [isFence, by];
    return [...(lacksGap ? [""] : []), " ".repeat(by) + line];
  });
}
