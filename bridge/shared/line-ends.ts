import { diffArrays } from "diff";

const byteOrderMark = "\uFEFF";
const lineEnd = /\r\n|\r|\n/g;

/** Editors and models work on line feeds only, and without a byte-order mark. */
export const toPlainText = (fileText: string): string =>
  fileText.replace(/^\uFEFF/, "").replace(lineEnd, "\n");

/**
 * Gives an edited text the byte-order mark and line ends of the file that it came from. Where that
 * mixes line ends, unchanged lines keep theirs, so that a diff shows only what was edited.
 */
export function toFileText(plainText: string, original: string): string {
  const mark = original.startsWith(byteOrderMark) ? byteOrderMark : "";
  const ends = original.match(lineEnd) ?? [];
  const groups = [...Map.groupBy(ends, (end) => end).values()];
  const usualEnd = groups.toSorted((a, b) => b.length - a.length)[0]?.[0] ?? "\n";
  if (groups.length <= 1) return mark + plainText.replaceAll("\n", usualEnd);

  const lines = plainText.split("\n");
  const newEnds: (string | undefined)[] = [];
  let originalLine = 0;
  for (const { added, removed, count } of diffArrays(toPlainText(original).split("\n"), lines)) {
    for (let line = 0; line < count; line++) {
      const end = added ? usualEnd : ends[originalLine++];
      if (!removed) newEnds.push(end);
    }
  }
  const endOf = (line: number) => (line < lines.length - 1 ? (newEnds[line] ?? usualEnd) : "");
  return mark + lines.map((text, line) => text + endOf(line)).join("");
}

/**
 * The whole text that a model gives for a file, which also forgets the last line end now and then. It gets
 * no text with a byte-order mark, but adds one for a program that needs it.
 */
export function keepForm(text: string, original: string): string {
  const plain = toPlainText(text);
  const lacksEnd = /[^\n]$/.test(plain) && /[\r\n]$/.test(original);
  const written = toFileText(lacksEnd ? `${plain}\n` : plain, original);
  const addsMark = text.startsWith(byteOrderMark) && !written.startsWith(byteOrderMark);
  return addsMark ? byteOrderMark + written : written;
}
