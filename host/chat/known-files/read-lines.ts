import { diffLines } from "diff";
import type { FileNews } from "#host/core/database/index.ts";
import { readPlainText } from "./difference.ts";

type ReadPart = NonNullable<FileNews["parts"]>[string];
/** The first and the last line, counted from 1. */
export type LineRange = ReadPart["lines"][number];

export const countLines = (plainText: string): number => plainText.split("\n").length - 1;

export function joinLines(ranges: readonly LineRange[]): LineRange[] {
  const joined: LineRange[] = [];
  for (const [first, last] of ranges.toSorted(([a], [b]) => a - b)) {
    const former = joined.at(-1);
    if (former && first <= former[1] + 1) former[1] = Math.max(former[1], last);
    else if (last >= first) joined.push([first, last]);
  }
  return joined;
}

/** The lines between those that were read. */
export function findGaps({ lines, total }: ReadPart): LineRange[] {
  const starts = [1, ...lines.map(([, last]) => last + 1)];
  const ends = [...lines.map(([first]) => first - 1), total];
  return starts.flatMap((first, index) =>
    first <= ends[index]! ? [[first, ends[index]!] satisfies LineRange] : [],
  );
}

/** Where the lines that a model has read of a text are after an edit of its own, with what it has written. */
export async function followLines(
  lines: readonly LineRange[],
  before: string,
  after: string,
): Promise<ReadPart | undefined> {
  const [from, to] = await Promise.all([before, after].map(readPlainText));
  if (from === undefined || to === undefined) return undefined;
  const read: LineRange[] = [];
  let [old, now] = [1, 1];
  for (const { count, added, removed } of diffLines(from, to, { maxEditLength: 1000 }) ?? []) {
    if (added) read.push([now, now + count - 1]);
    else if (!removed)
      for (const [first, last] of lines)
        read.push([Math.max(first, old) - old + now, Math.min(last, old + count - 1) - old + now]);
    if (!added) old += count;
    if (!removed) now += count;
  }
  return { text: after, lines: read, total: countLines(to) };
}
