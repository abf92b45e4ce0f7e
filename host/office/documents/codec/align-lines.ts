import { diffArrays } from "diff";

/** So many pairs of lines are compared. In a longer text, those that have stayed tell where the others belong. */
const maxPairs = 40_000;
/** Beyond so many changed lines, a longer text keeps its order. */
const maxChangedLines = 4000;

type IsAsDeep = (line: number, at: number) => boolean;

/**
 * For each new line the old one that it changes, so that a line between two others begins a paragraph of
 * its own; undefined for one that is added.
 */
export function alignLines(
  old: readonly string[],
  lines: readonly string[],
  /** Whether both stand equally deep in a list. That counts more than a few common words. */
  isAsDeep: IsAsDeep = () => false,
): (number | undefined)[] {
  if (old.length * lines.length > maxPairs) return alignLongText(old, lines, isAsDeep);
  const [before, after] = [old, lines].map((texts) => texts.map(wordsOf)) as [Words[], Words[]];
  /** How well the lines from here on can be paired. */
  const best = Array.from({ length: lines.length + 1 }, () =>
    Array<number>(old.length + 1).fill(0),
  );
  const scoreOf = (line: number, at: number) =>
    likeness(after[line]!, before[at]!) +
    Number(isAsDeep(line, at)) * 0.2 +
    best[line + 1]![at + 1]!;
  for (let line = lines.length - 1; line >= 0; line--)
    for (let at = old.length - 1; at >= 0; at--)
      best[line]![at] = Math.max(scoreOf(line, at), best[line + 1]![at]!, best[line]![at + 1]!);

  let at = 0;
  return lines.map((_, line) => {
    for (; at < old.length; at++) {
      const value = best[line]![at]!;
      if (scoreOf(line, at) === value) return at++;
      if (best[line]![at + 1] !== value) return undefined;
    }
    return undefined;
  });
}

function alignLongText(
  old: readonly string[],
  lines: readonly string[],
  isAsDeep: IsAsDeep,
): (number | undefined)[] {
  const changes = diffArrays([...old], [...lines], { maxEditLength: maxChangedLines }) ?? [];
  if (changes.every(({ added, removed }) => added || removed))
    return lines.map((_, index) => (index < old.length ? index : undefined));
  const places: (number | undefined)[] = [];
  let [from, at, line] = [0, 0, 0];
  const alignChanged = () => {
    const start = places.length;
    const changed = alignLines(old.slice(from, at), lines.slice(start, line), (index, place) =>
      isAsDeep(index + start, place + from),
    );
    for (const place of changed) places.push(place === undefined ? undefined : place + from);
  };
  for (const { value, added, removed } of changes) {
    if (!added && !removed) {
      alignChanged();
      for (const index of value.keys()) places.push(at + index);
    }
    if (!added) at += value.length;
    if (!removed) line += value.length;
    if (!added && !removed) from = at;
  }
  alignChanged();
  return places;
}

export type Words = ReadonlySet<string>;

/** Chinese and Japanese have no blanks between words: there each sign counts. */
export const wordsOf = (text: string): Words =>
  new Set(text.toLowerCase().match(/\p{sc=Han}|(?:(?!\p{sc=Han})[\p{L}\p{N}])+/gu));

/** The share of common words. Two lines without any are still rather a changed one than two others. */
export function likeness(a: Words, b: Words): number {
  if (a.size === 0 || b.size === 0) return a.size === b.size ? 0.01 : 0;
  const common = [...a].filter((word) => b.has(word)).length;
  return (2 * common) / (a.size + b.size) + 0.01;
}
