import { keepLikeness, looseMatcher, paragraphEnd } from "./find-text.ts";

export interface TextChange {
  find: string;
  replace: string;
}

/** A paragraph after a change: its text, and the place of the one that it goes on or looks like. */
export interface ChangedParagraph {
  text: string;
  from: number;
}

export interface ChangeParagraphs {
  /** Changes the texts of neighbouring paragraphs; undefined leaves them as they are. */
  (texts: readonly string[]): ChangedParagraph[] | undefined;
  /** For each cell of a table row its own change, where the row has one. */
  inRow?(cells: readonly string[]): ChangeParagraphs[] | undefined;
}

/**
 * Replaces a text in paragraphs that follow each other, as an editor does with a selection: the text may
 * run over several of them, and a line break in the new one begins another. A paragraph that loses all
 * of its text goes.
 */
export function replaceInParagraphs(
  texts: readonly string[],
  { find, replace }: TextChange,
): { count: number; paragraphs: ChangedParagraph[] } | undefined {
  const joined = texts.join(paragraphEnd);
  const matches = [...joined.matchAll(looseMatcher(find))];
  if (matches.length === 0) return undefined;

  let length = -1;
  const ends = texts.map((text) => (length += text.length + 1));
  const placeOf = (offset: number) => ends.findIndex((end) => offset <= end);
  const paragraphs: ChangedParagraph[] = [{ text: "", from: 0 }];
  /** Its first paragraph is the `from`th, and each further one the next up to the last that it may be. */
  const append = (text: string, from: number, last: number) => {
    for (const [index, line] of text.split(paragraphEnd).entries()) {
      const place = Math.min(from + index, last);
      const open = paragraphs.at(-1);
      if (index > 0 || !open) paragraphs.push({ text: line, from: place });
      else if (open.text === "") Object.assign(open, { text: line, from: place });
      else open.text += line;
    }
  };
  let at = 0;
  for (const match of matches) {
    const end = match.index + match[0].length;
    append(joined.slice(at, match.index), placeOf(at), texts.length - 1);
    append(withParagraphEnds(match[0], replace), placeOf(match.index), placeOf(end));
    at = end;
  }
  append(joined.slice(at), placeOf(at), texts.length - 1);
  return { count: matches.length, paragraphs: withoutEmptied(paragraphs, texts) };
}

/** Each line break of the new text is what the old one has at that place, else a new paragraph. */
function withParagraphEnds(old: string, text: string): string {
  const breaks = old.match(/[\n\u2029]/g) ?? [];
  let index = 0;
  const lines = text.replaceAll(/\s*\n\s*/g, () => breaks[index++] ?? paragraphEnd);
  return keepLikeness(old, lines);
}

function withoutEmptied(paragraphs: ChangedParagraph[], texts: readonly string[]) {
  const kept = paragraphs.filter(({ text, from }) => text !== "" || texts[from] === "");
  return kept.length > 0 ? kept : paragraphs.slice(0, 1);
}
