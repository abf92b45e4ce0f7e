// Finds a place of a text again after somebody else has changed the text.
import { findEdits } from "#bridge/shared/merge-texts.ts";

const sharedStart = (one: string, other: string): number => {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length++;
  return length;
};

const sharedEnd = (one: string, other: string): number => {
  let length = 0;
  while (length < one.length && one.at(-1 - length) === other.at(-1 - length)) length++;
  return length;
};

/** Returns the offset behind the same letters, or else the one before the change. */
export function followOffset(before: string, after: string, offset: number): number {
  const start = sharedStart(before, after);
  if (offset <= start) return offset;
  const behind = before.length - offset;
  return behind <= sharedEnd(before, after) ? Math.max(after.length - behind, start) : start;
}

/** Returns the index of the same paragraph or row, or of what it has become. */
export function followLine(before: string[], after: string[], index: number): number {
  const [old, next] = [before, after].map((texts) => texts.map((text) => `${text}\n`).join(""));
  let shift = 0;
  for (const { start, end, lines } of findEdits(old!, next!) ?? []) {
    if (start > index) break;
    if (end > index) {
      const text = `${before[index]}\n`;
      const likeness = lines.map((line) => sharedStart(text, line) + sharedEnd(text, line));
      const best = Math.max(...likeness);
      const place = likeness[index - start] === best ? index - start : likeness.indexOf(best);
      return Math.min(start + shift + Math.max(place, 0), after.length - 1);
    }
    shift += lines.length - (end - start);
  }
  return index + shift;
}
