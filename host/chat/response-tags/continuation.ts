import { readOpeningTag } from "./opening-tag.ts";

/** How far into a continuation its first words are looked at. */
export const continuationStart = 2000;

const markdownFile = /\.mdx?$/i;
/** With what models say before it. */
const openingFence = /^(?:[^\n`]{0,200}\n){0,3}\s*```[\w-]*\n/;

/**
 * What the beginning of a continuation adds to an element that was cut off. Models repeat the line
 * of the cut, open a code block for the rest, or write the whole element again (`restarts`).
 */
export function joinContinuation(cut: string, more: string): { restarts: boolean; text: string } {
  const opened = readOpeningTag(cut, 0, true);
  const again = more.search(new RegExp(`<velkrin-studio-${opened?.kind}[\\s>]`, "i"));
  const restart = again < 0 ? undefined : readOpeningTag(more, again, true);
  if (restart && restart.attributes.path === opened?.attributes.path)
    return { restarts: true, text: more.slice(again) };

  const mayHoldFences = markdownFile.test(opened?.attributes.path ?? "") && cut.endsWith("\n");
  const code = mayHoldFences ? more : more.replace(openingFence, "");
  return { restarts: false, text: withoutOverlap(cut, code) };
}

function withoutOverlap(cut: string, more: string): string {
  const cutLine = cut.slice(cut.lastIndexOf("\n") + 1).trimStart();
  // Whole lines may well follow each other twice, such as closing tags.
  const least = cutLine.length >= 3 ? cutLine.length : 200;
  for (const text of [more, more.trimStart()]) {
    for (let length = Math.min(cut.length, text.length); length >= least; length--)
      if (cut.endsWith(text.slice(0, length))) return text.slice(length);
  }
  return more;
}
