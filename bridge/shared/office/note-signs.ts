// The sign of a footnote, endnote or comment is a character of the text that it stands in. So it moves, is copied and is
// deleted with the words around it.

/** Private characters, of which texts hold none. */
const firstSigns = { footnote: 0xf0000, endnote: 0xf8000, comment: 0x100000 };
const mostNotes = 0x7ffe;

export type NoteKind = keyof typeof firstSigns;

export const noteSigns = /[\u{F0000}-\u{107FFD}]/gu;

export const withoutNoteSigns = (text: string): string => text.replaceAll(noteSigns, "");

export const isNoteSign = (text: string): boolean => text !== "" && !withoutNoteSigns(text);

/** Undefined for a note with an id that no program gives. */
export function noteSignOf(kind: NoteKind, id: string | undefined): string | undefined {
  const number = Number(id ?? -1);
  return Number.isInteger(number) && number >= 0 && number < mostNotes
    ? String.fromCodePoint(firstSigns[kind] + number)
    : undefined;
}

export function readNoteSign(sign: string): { kind: NoteKind; id: number } {
  const code = sign.codePointAt(0) ?? 0;
  const kind =
    code >= firstSigns.comment ? "comment" : code >= firstSigns.endnote ? "endnote" : "footnote";
  return { kind, id: code - firstSigns[kind] };
}
