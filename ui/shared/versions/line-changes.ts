export interface LineChangeCounts {
  additions: number;
  deletions: number;
}

/** What the host sends in place of a text that it does not show. */
const placeholders = new Set(["<file too large to display>", "<binary file not shown>"]);
/** Bounds the time that one file may take. */
const mostCells = 4_000_000;

export function countLineChanges(oldText: string, newText: string): LineChangeCounts {
  if (oldText === newText || placeholders.has(oldText) || placeholders.has(newText))
    return { additions: 0, deletions: 0 };
  const [before, after] = [splitLines(oldText), splitLines(newText)];
  const common = countCommonLines(before, after);
  return { additions: after.length - common, deletions: before.length - common };
}

const splitLines = (text: string) => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));

/** The length of the longest common subsequence; a lower bound of it for very large changes. */
export function countCommonLines(a: readonly string[], b: readonly string[]): number {
  const shorter = Math.min(a.length, b.length);
  let prefix = 0;
  while (prefix < shorter && a[prefix] === b[prefix]) prefix++;
  let suffix = 0;
  while (prefix + suffix < shorter && a.at(-1 - suffix) === b.at(-1 - suffix)) suffix++;

  const middleOf = (lines: readonly string[]) => lines.slice(prefix, lines.length - suffix);
  const [rows, columns] =
    a.length > b.length ? [middleOf(a), middleOf(b)] : [middleOf(b), middleOf(a)];
  if (rows.length * columns.length > mostCells) return prefix + suffix;

  let previous = new Uint32Array(columns.length + 1);
  let current = new Uint32Array(columns.length + 1);
  for (const line of rows) {
    for (let at = 0; at < columns.length; at++)
      current[at + 1] =
        line === columns[at]
          ? (previous[at] ?? 0) + 1
          : Math.max(previous[at + 1] ?? 0, current[at] ?? 0);
    [previous, current] = [current, previous];
  }
  return prefix + suffix + (previous[columns.length] ?? 0);
}
