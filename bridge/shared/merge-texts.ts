import { diffArrays } from "diff";

/** Lines of a text, by their positions, and what stands in their place. */
export interface LineEdit {
  start: number;
  end: number;
  lines: string[];
}

/** Each line with its end. */
const linesOf = (text: string): string[] => text.split(/(?<=\n)/).filter((line) => line !== "");

/** Looking for the smallest difference of two other texts would take long. */
const maxEditLength = 5000;

/** What no part of a text begins with. */
const endsPart = /^\s*(?:$|[)\]}]|<\/)/;

/**
 * Where lines that were added, or removed, begin as a whole part. A new item is found from its second line on when the
 * next one has the same first line, and what is changed in that line would go to the new item.
 */
function startOfPart(text: string[], { start, end }: Omit<LineEdit, "lines">, top: number): number {
  const depthAt = (at: number) => (endsPart.test(text[at]!) ? Infinity : text[at]!.search(/\S/));
  let first = start;
  for (let at = start - 1; at >= top && text[at] === text[at + end - start]; at--)
    if (depthAt(at) < depthAt(first)) first = at;
  return first;
}

/** The changes that make one text of another, from top to bottom; null when there are too many. */
export function findEdits(before: string, after: string): LineEdit[] | null {
  const [old, next] = [linesOf(before), linesOf(after)];
  const parts = diffArrays(old, next, { maxEditLength });
  if (!parts) return null;
  const edits: LineEdit[] = [];
  let line = 0;
  for (const { added, removed, value } of parts) {
    const start = line;
    if (!added) line += value.length;
    if (!added && !removed) continue;
    const last = edits.at(-1);
    const edit = last?.end === start ? last : { start, end: start, lines: [] };
    if (edit !== last) edits.push(edit);
    edit.end = line;
    if (added) edit.lines.push(...value);
  }

  let top = 0;
  /** How much further down the same line is in the new text. */
  let shift = 0;
  for (const edit of edits) {
    const { start, end, lines } = edit;
    const { length } = lines;
    if (length === 0) {
      edit.start = startOfPart(old, edit, top);
      edit.end -= start - edit.start;
    } else if (start === end) {
      const place = { start: start + shift, end: start + shift + length };
      const first = startOfPart(next, place, top + shift);
      edit.start = edit.end = first - shift;
      edit.lines = next.slice(first, first + length);
    }
    top = end + 1;
    shift += length - (end - start);
  }
  return edits;
}

/** Removes lines, or replaces each by one. A rewritten part has perhaps what the other text adds beside it. */
const isPlain = ({ start, end, lines }: LineEdit) => [0, end - start].includes(lines.length);

/** Not such as "}" and "<li>", which any two functions or items have. */
const saysSomething = (line: string) => /[\p{L}\p{N}]/u.test(line.replaceAll(/<\/?[\w.]*>?/g, ""));

/** What each part begins with: an import, the head of a function, or the path in an entry for a page. */
function headsOf(lines: string[]): string[] {
  const depth = Math.min(...lines.filter((line) => line.trim()).map((line) => line.search(/\S/)));
  let hasHead = false;
  return lines.filter((line) => {
    if (line.search(/\S/) === depth) hasHead = false;
    if (hasHead || !saysSomething(line)) return false;
    hasHead = true;
    return true;
  });
}

/** Such as the routes of two new pages. With a head in common, they may mean the same. */
const areOtherAdditions = (one: LineEdit, other: LineEdit) =>
  one.start === one.end &&
  other.start === other.end &&
  !headsOf(other.lines).some((line) => headsOf(one.lines).includes(line));

/**
 * Makes both changes of a text, the user's and a model's, or an undo and what came after. Returns null
 * when both change the same lines, or add some at one place, as only a person can tell what was meant. Two
 * models may add what they like.
 */
export function mergeTexts(
  base: string,
  one: string,
  other: string,
  { keepsBothAdditions = false } = {},
): string | null {
  if (one === base) return other;
  if (other === base) return one;
  const [ours, theirs] = [findEdits(base, one), findEdits(base, other)];
  if (!ours || !theirs) return null;
  const edits = [...ours, ...theirs].toSorted((a, b) => a.start - b.start || a.end - b.end);
  const lines = linesOf(base);
  // A call takes fewer arguments than a data file has lines.
  const parts: string[][] = [];
  let done = -1;
  let last: LineEdit | undefined;
  for (const edit of edits) {
    if (last && JSON.stringify(edit) === JSON.stringify(last)) continue;
    if (edit.start < done) return null;
    const meets = edit.start === done && !isPlain(last!) && !isPlain(edit);
    if (meets && !(keepsBothAdditions && areOtherAdditions(last!, edit))) return null;
    parts.push(lines.slice(Math.max(done, 0), edit.start), edit.lines);
    done = edit.end;
    last = edit;
  }
  parts.push(lines.slice(Math.max(done, 0)));
  const merged = parts.flat();
  // One text has lost the end of its last line, below which the other one adds some.
  if (merged.slice(0, -1).some((line) => !line.endsWith("\n"))) return null;
  return merged.join("");
}
