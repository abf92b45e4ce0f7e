import { diffArrays } from "diff";
import { escapeRegExp } from "#bridge/shared/escaping.ts";

/** Beyond so many changed words the paragraph counts as rewritten, which bounds the work. */
const maxChangedWords = 1000;

/**
 * For each character of the new text, the index of the old text that it belongs to. The words that are given `apart`
 * are such also where letters touch them.
 */
export function findOwners(
  oldTexts: string[],
  newText: string,
  apart: readonly string[] = [],
): number[] {
  const oldOwners = oldTexts.flatMap((text, index) => Array<number>(text.length).fill(index));
  const [before, after] = [oldTexts.join(""), newText].map((text) => splitWords(text, apart)) as [
    string[],
    string[],
  ];
  const changes = joinChanges(
    diffArrays(before, after, { maxEditLength: maxChangedWords }) ?? [
      { value: after, added: true, removed: false },
    ],
  );
  const owners: number[] = [];
  let at = 0;
  // New words take the place of those that they replace, or else continue the word before them.
  let heir = 0;
  for (const { value, added, removed } of changes) {
    const { length } = value.join("");
    if (removed) heir = oldOwners[at + startOfWords(value)] ?? heir;
    else {
      for (let index = 0; index < length; index++)
        owners.push(added ? heir : (oldOwners[at + index] ?? heir));
      heir = owners.at(-1) ?? heir;
    }
    if (!added) at += length;
  }
  return owners;
}

export interface Deletion {
  length: number;
  /** Of "a b a c" became "a c" by deleting "a b ", or else "b a ": the first and the last place where it can begin. */
  from: number;
  to: number;
}

/** What is gone from the old text with nothing in its place. */
export function findDeletions(oldText: string, newText: string): Deletion[] {
  const [before, after] = [oldText, newText].map((text) => splitWords(text, [])) as [
    string[],
    string[],
  ];
  const changes = joinChanges(diffArrays(before, after, { maxEditLength: maxChangedWords }) ?? []);
  let at = 0;
  return changes.flatMap(({ value, added, removed }, index) => {
    let from = at;
    const { length } = value.join("");
    if (!added) at += length;
    if (!removed || changes[index - 1]?.added || changes[index + 1]?.added) return [];
    let to = from;
    while (from > 0 && oldText[from - 1] === oldText[from - 1 + length]) from--;
    while (to + length < oldText.length && oldText[to] === oldText[to + length]) to++;
    return [{ length, from, to }];
  });
}

/**
 * Signs before the first word do not count: LibreOffice saves the ones around an Arabic «Name» as runs of
 * their own, in another font and size.
 */
function startOfWords(removed: string[]): number {
  const first = removed.findIndex((word) => /[\p{L}\p{N}]/u.test(word));
  return removed.slice(0, Math.max(0, first)).join("").length;
}

type Change = { value: string[]; added: boolean; removed: boolean };

/**
 * Where "Ann" becomes "Ann Lee", the blank after it may count as the old one, and "Lee" as a new word
 * behind that. What can as well stand right after the changed words belongs to them. So does the rest of a sentence that
 * is deleted: one of its blanks may count as the one behind it.
 */
function joinChanges(changes: Change[]): Change[] {
  const joined: Change[] = [];
  for (const change of changes) joinChange(joined, change);
  return joined;
}

function joinChange(joined: Change[], change: Change): void {
  const [former, kept] = joined.slice(-2);
  const { value, added, removed } = change;
  if (added && kept?.added) {
    joined.pop();
    joinChange(joined, { ...change, value: [...kept.value, ...value] });
    return;
  }
  const words = [...(kept?.value ?? []), ...value];
  const canMove =
    kept &&
    !kept.added &&
    !kept.removed &&
    (added
      ? former?.added || former?.removed
      : removed && former?.removed && value.length > kept.value.length) &&
    kept.value.every((word, index) => word === words[value.length + index]);
  if (!canMove) {
    joined.push(change);
    return;
  }
  joined.pop();
  const moved = { ...change, value: words.slice(0, value.length) };
  if (added) joinChange(joined, moved);
  else joined.push({ ...moved, value: [...joined.pop()!.value, ...moved.value] });
  joined.push(kept);
}

/** Scripts without blanks between their words are compared character by character. */
const letter = String.raw`(?![\p{scx=Han}\p{scx=Hiragana}\p{scx=Katakana}\p{sc=Thai}\p{sc=Lao}\p{sc=Khmer}\p{sc=Myanmar}\p{sc=Tibetan}])[\p{L}\p{M}\p{N}]`;
const anyWord = new RegExp(`(?:${letter})+|.`, "gsu");

function splitWords(text: string, apart: readonly string[]): string[] {
  const given = apart.map(escapeRegExp).join("|");
  const word = given ? new RegExp(`${given}|(?:(?!${given})${letter})+|.`, "gsu") : anyWord;
  return text.match(word) ?? [];
}
