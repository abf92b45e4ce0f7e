import { readOpeningTag } from "./opening-tag.ts";

/** How far into a continuation its first words are looked at. */
export const continuationStart = { ofElement: 2000, ofProse: 300 };

/** So much of a text that was cut off is shown to the model that has to go on. */
export const shownCutLength = 80;

const markdownFile = /\.mdx?$/i;
/** With what models say before it. Below the end of the element, another block begins or ends. */
const openingFence = /^(?:[^\n`<]{0,200}\n){0,3}\s*```[\w-]*\n/;
/** In an answer, one without a language ends the block that was cut off. */
const openingFenceInCode = /^(?:[^\n`]{0,200}\n){0,3}\s*```[\w-]+\n/;

/**
 * What the beginning of a continuation adds to an element that was cut off, and how much of that is `kept`.
 * Models repeat the line of the cut, open a code block for the rest, or begin the element or its text again.
 * `isFenced` tells of such a block: they also end it, and often forget the closing tag.
 */
export function joinContinuation(
  cut: string,
  more: string,
): { kept: number; text: string; isFenced?: boolean } {
  const opened = readOpeningTag(cut, 0, true);
  const [, slash] = /<(\/?)velkrin-studio-/i.exec(more) ?? [];
  // Below the end of the element, another change of the same file may follow.
  const again = slash ? -1 : more.search(new RegExp(`<velkrin-studio-${opened?.kind}[\\s>]`, "i"));
  const restart = again < 0 ? undefined : readOpeningTag(more, again, true);
  if (restart && restart.attributes.path === opened?.attributes.path)
    return { kept: 0, text: more.slice(again) };

  const code = markdownFile.test(opened?.attributes.path ?? "")
    ? more
    : more.replace(openingFence, "");
  const isFenced = code !== more;
  const text = cut.slice(opened?.end).trimStart();
  const beginning = text.slice(0, shownCutLength);
  // A single line may well stand twice.
  const isLong = beginning.length === shownCutLength && beginning.includes("\n");
  if (isLong && code.trimStart().startsWith(beginning))
    return { kept: cut.length - text.length, text: code.trimStart(), isFenced };
  return { kept: cut.length, text: withoutOverlap(cut, code), isFenced };
}

/** As `joinContinuation`, for what is no element. */
export function joinProse(cut: string, more: string, isInCode: boolean): string {
  return withoutOverlap(cut, isInCode ? more.replace(openingFenceInCode, "") : more);
}

/** Models begin again with the line, the sentence or the word in which they were cut off. */
function withoutOverlap(cut: string, more: string): string {
  const shown = cut.slice(-shownCutLength).trimStart();
  const start = more.trimStart();
  if (shown.length > shownCutLength / 2 && start.startsWith(shown))
    return start.slice(shown.length);
  const line = cut.slice(cut.lastIndexOf("\n") + 1);
  const cutLine = line.trimStart();
  // Whoever ends the line does not begin it again: the next one may be the same, such as a closing tag.
  const least = cutLine.length >= 3 && !/^\s*\n/.test(more) ? cutLine.length : 200;
  for (const text of [more, start]) {
    for (let length = Math.min(cut.length, text.length); length >= 3; length--) {
      if (!cut.endsWith(text.slice(0, length))) continue;
      // Without its indentation, only a line can begin again: "flex flex-col" is no slip.
      const mayRepeat = text === more || /(?:^|\n)[^\S\n]*$/.test(cut.slice(0, -length));
      // By its indentation even a line of one letter is known again.
      const isLine = text === more && length === line.length && cutLine !== "";
      if (isLine || length >= least || (mayRepeat && isRepeated(cut, text, length)))
        return text.slice(length);
    }
  }
  return more;
}

const word = /[\p{L}\p{N}_]/u;

/** Whether the end of a text that comes once more is a slip, and not the second of two equal things. */
function isRepeated(cut: string, more: string, length: number): boolean {
  const before = cut.slice(0, -length);
  const end = cut.slice(-length);
  if (word.test(before.slice(-1)) && word.test(end.slice(0, 1))) return false;
  if (before.endsWith(end)) return false;
  const words = new Set(end.replaceAll(/<\/[^>]*>/g, "").match(/\p{L}{3,}/gu));
  // Nothing else than its rest can follow a part of a word, and no word comes twice without a blank.
  const isInWord =
    word.test(end.slice(-1)) && (word.test(more.charAt(length)) || word.test(end.slice(0, 1)));
  return words.size >= (isInWord ? 1 : 2);
}
