import { beginsWithTotal } from "#bridge/shared/office/total-label.ts";

const table = /\.(?:[ct]sv|xlsx)$/i;
/** What stands for others, such as "... (40 more rows)". */
const mark = /^[\s|[(*-]*(?:\.{3,}|…)/;

/**
 * Asked to add a row to a list, a paragraph to a report or a word to a note, weak models write only that, as if the
 * rest stayed, and tell the user that it was added. Such a text lacks most of the former one and brings little.
 * Whoever takes lines away brings none but another total; whoever shortens a letter still writes its end, or its
 * beginning and more than a line or two. Nobody empties a text by mistake.
 */
export function isPartAlone(before: string[], after: string[], path = ""): boolean {
  if (after.every((line) => line.trim() === "")) return false;
  const [old, written] = [before, after].map((lines) =>
    lines.flatMap((line) => (tells(line) ? line.trim() : [])),
  ) as [string[], string[]];
  const [known, left] = [new Set(old), new Set(written)];
  const lost = old.filter((line) => !left.has(line));
  const added = written.filter((line) => !known.has(line));
  const isTable = table.test(path);
  // Long paragraphs may make way for short ones, and for fewer that are longer.
  const isMuch = isTable
    ? added.length > (lost.length * 2) / 3
    : added.length > lost.length / 2 || sizeOf(added) > (sizeOf(lost) * 2) / 3;
  if (old.length < 3 || lost.length < old.length / 2 || isMuch) return false;
  const former = new Set(before);
  if (after.some((line) => mark.test(line) && !former.has(line))) return true;
  const hasBeginning = written[0] === old[0] && added.length > 2 && !isTable;
  const hasEnd = written.at(-1) === old.at(-1);
  const isRest = added.length === 0 && written.length > 0;
  return !hasBeginning && !hasEnd && !isRest;
}

const sizeOf = (lines: string[]) => lines.join("").length;
/** The row with the sums changes with any other. */
const tells = (line: string) =>
  /[\p{L}\p{N}]/u.test(line) &&
  !mark.test(line) &&
  !beginsWithTotal(line.replace(/^[^\p{L}]+/u, ""));
