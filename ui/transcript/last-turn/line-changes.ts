export interface LineChangeCounts {
  additions: number;
  deletions: number;
}

/** What the host sends in place of a text that it does not show. */
const placeholders = new Set(["<file too large to display>", "<binary file not shown>"]);
/** Bounds the time that one file may take. */
const mostEdits = 4_000;

export function countLineChanges(oldText: string, newText: string): LineChangeCounts {
  if (oldText === newText || placeholders.has(oldText) || placeholders.has(newText))
    return { additions: 0, deletions: 0 };
  const [before, after] = [splitLines(oldText), splitLines(newText)];
  const common = countCommonLines(before, after);
  return { additions: after.length - common, deletions: before.length - common };
}

const splitLines = (text: string) => (text === "" ? [] : text.replace(/\n$/, "").split("\n"));

/** The length of the longest common subsequence; a lower bound of it for very large changes. */
function countCommonLines(a: readonly string[], b: readonly string[]): number {
  const shorter = Math.min(a.length, b.length);
  let prefix = 0;
  while (prefix < shorter && a[prefix] === b[prefix]) prefix++;
  let suffix = 0;
  while (prefix + suffix < shorter && a.at(-1 - suffix) === b.at(-1 - suffix)) suffix++;

  const middleOf = (lines: readonly string[]) => lines.slice(prefix, lines.length - suffix);
  const edits = countEdits(middleOf(a), middleOf(b));
  return edits === null ? prefix + suffix : (a.length + b.length - edits) / 2;
}

/**
 * The fewest added and deleted lines that turn `a` into `b`, or null for more than `mostEdits`.
 * Myers' algorithm: its time grows with the edits, so a few of them in a lockfile stay cheap.
 */
function countEdits(a: readonly string[], b: readonly string[]): number | null {
  if (a.length === 0 || b.length === 0) return a.length + b.length;
  // By diagonal (the position in `a` minus that in `b`): how far into `a` the edits so far lead.
  const furthest = new Int32Array(2 * mostEdits + 3).fill(-1);
  const center = mostEdits + 1;
  for (let edits = 0; edits <= mostEdits; edits++) {
    for (let diagonal = -edits; diagonal <= edits; diagonal += 2) {
      const afterDeletion = (furthest[center + diagonal - 1] ?? -1) + 1;
      const afterAddition = furthest[center + diagonal + 1] ?? -1;
      let at = Math.max(afterDeletion, afterAddition);
      while (at < a.length && a[at] === b[at - diagonal]) at++;
      if (at >= a.length && at - diagonal >= b.length) return edits;
      furthest[center + diagonal] = at;
    }
  }
  return null;
}
