export interface LineStats {
  additions: number;
  deletions: number;
}

// Above this product of both line counts an exact comparison would hold the host up.
const maxComparisons = 4_000_000;

export function countLines(text: string): number {
  return linesOf(text).length;
}

function linesOf(text: string): string[] {
  if (text === "") return [];
  const lines = text.split("\n");
  if (lines.at(-1) === "") lines.pop();
  return lines;
}

/** How many lines a change adds and removes. */
export function lineDiffStats(oldText: string, newText: string): LineStats {
  if (oldText === newText) return { additions: 0, deletions: 0 };
  const oldLines = linesOf(oldText);
  const newLines = linesOf(newText);
  const isExact = oldLines.length * newLines.length <= maxComparisons;
  const common = isExact
    ? longestCommonSubsequence(oldLines, newLines)
    : countCommonLines(oldLines, newLines);
  const additions = newLines.length - common;
  const deletions = oldLines.length - common;
  const onlyFinalBreak = isExact && additions === 0 && deletions === 0;
  return onlyFinalBreak && oldText.endsWith("\n") !== newText.endsWith("\n")
    ? { additions: 1, deletions: 1 }
    : { additions, deletions };
}

function longestCommonSubsequence(a: string[], b: string[]): number {
  // What both begin and end with is common in any case, and most of it in most changes.
  let start = 0;
  while (start < a.length && start < b.length && a[start] === b[start]) start++;
  let end = 0;
  const rest = Math.min(a.length, b.length) - start;
  while (end < rest && a.at(-1 - end) === b.at(-1 - end)) end++;

  const inner = b.slice(start, b.length - end);
  let lengths = new Uint32Array(inner.length + 1);
  for (const line of a.slice(start, a.length - end)) {
    const next = new Uint32Array(inner.length + 1);
    for (let i = 0; i < inner.length; i++) {
      next[i + 1] = line === inner[i] ? lengths[i]! + 1 : Math.max(lengths[i + 1]!, next[i]!);
    }
    lengths = next;
  }
  return start + end + lengths.at(-1)!;
}

function countCommonLines(a: string[], b: string[]): number {
  const left = new Map<string, number>();
  for (const line of a) left.set(line, (left.get(line) ?? 0) + 1);
  return b.filter((line) => {
    const count = left.get(line) ?? 0;
    if (count > 0) left.set(line, count - 1);
    return count > 0;
  }).length;
}
