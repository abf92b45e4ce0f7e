import { diffArrays } from "diff";

const byteOrderMark = "\uFEFF";
const lineEnd = /\r\n|\r|\n/g;

/** The editor works on line feeds only, and without a byte-order mark. */
export const toEditorText = (fileText: string): string =>
  fileText.replace(/^\uFEFF/, "").replace(lineEnd, "\n");

/**
 * Gives an edited text the byte-order mark and line ends of the file that it came from. Where that
 * mixes line ends, unchanged lines keep theirs, so that a diff shows only what was edited.
 */
export function toFileText(editorText: string, original: string): string {
  const mark = original.startsWith(byteOrderMark) ? byteOrderMark : "";
  const ends = original.match(lineEnd) ?? [];
  const groups = [...Map.groupBy(ends, (end) => end).values()];
  const usualEnd = groups.toSorted((a, b) => b.length - a.length)[0]?.[0] ?? "\n";
  if (groups.length <= 1) return mark + editorText.replaceAll("\n", usualEnd);

  const lines = editorText.split("\n");
  const newEnds: (string | undefined)[] = [];
  let originalLine = 0;
  for (const { added, removed, count } of diffArrays(toEditorText(original).split("\n"), lines)) {
    for (let line = 0; line < count; line++) {
      const end = added ? usualEnd : ends[originalLine++];
      if (!removed) newEnds.push(end);
    }
  }
  const endOf = (line: number) => (line < lines.length - 1 ? (newEnds[line] ?? usualEnd) : "");
  return mark + lines.map((text, line) => text + endOf(line)).join("");
}
